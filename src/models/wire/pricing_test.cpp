/*
 * Checks how names lead to a family and how usage becomes a cost. The sums for "gpt-6-astra" are
 * worked out from its rates, so a new price in the table needs new numbers here.
 */
#include "models/wire/pricing.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(Pricing, FindsTheFamilyOfAModel) {
  for (const auto& [model, family] : std::vector<std::pair<std::string, std::string>>{
           {"openrouter/anthropic/Claude-Opus-4-5@team", "claude-opus-4-5"},
           {"us.anthropic.claude-haiku-4-5", "claude-haiku-4-5"},
           {"azure-gpt-6-astra", "gpt-6-astra"},
           {"qwen3.8-max:free", "qwen3.8-max"},
           {"glm-or-claude-x", "claude-x"},
           {"Gpt-6-Astra-2026", "Gpt-6-Astra-2026"}}) {
    EXPECT_EQ(base_model(model), family);
  }
}

// Services answer with such names.
TEST(Pricing, KnowsModelsByTheirReleases) {
  for (const auto& [release, model] : std::vector<std::pair<std::string, std::string>>{
           {"claude-sonnet-4-5-20250929", "claude-sonnet-4-5"},
           {"anthropic/Claude-Haiku-4-5-20251001", "claude-haiku-4-5"},
           {"gpt-5-2025-08-07", "gpt-5"},
           {"azure-gpt-5-2025-08-07", "gpt-5"}}) {
    EXPECT_EQ(known_pricing(release), known_pricing(model)) << release;
    EXPECT_TRUE(known_pricing(release)) << release;
  }
  // Sharing a beginning with "gpt-5" isn't enough: without the release, "gpt-5-mini" is still no
  // family.
  EXPECT_FALSE(known_pricing("gpt-5-mini-2025-08-07"));
}

TEST(Pricing, CountsLongRequestsAndTheCache) {
  ReplyUsage usage{.input_tokens = 272'000, .output_tokens = 1'000'000};
  EXPECT_NEAR(*compute_cost_usd("gpt-6-astra", {}, usage), 2.72 + 50, 1e-9);
  // One token past the threshold: 272,001 at 20 dollars per million, and the million of output at
  // 75 instead of 50.
  ++usage.input_tokens;
  EXPECT_NEAR(*compute_cost_usd("gpt-6-astra", {}, usage), 5.44002 + 75, 1e-9);

  // More cached than input tokens leave no fresh ones. The 20 cached cost 1 each, and the 3
  // written cost 5 each, the input rate, as no rate for writing is given.
  usage = {.input_tokens = 10, .cached_tokens = 20, .cache_write_tokens = 3};
  const ModelPricing pricing{{.input = 5, .cached_input = 1, .output = 9}, {}, {}};
  EXPECT_EQ(compute_cost_usd("any", pricing, usage), 20 + 15);

  EXPECT_EQ(compute_cost_usd("nobody-knows", {}, usage), std::nullopt);
  usage.cost = 0.5;
  EXPECT_EQ(compute_cost_usd("nobody-knows", {}, usage), 0.5);
}

}  // namespace
}  // namespace brask
