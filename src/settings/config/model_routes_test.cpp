/*
 * Checks the input budgets at the edges of their rules, one reason for refusal after the other for
 * fallbacks, and the revisions of account pools. The entries come from one small builder, so that
 * a case differs from a good one in a single respect.
 */
#include "settings/config/model_routes.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

// Leaves the context window unset, so two such models have equal budgets and can replace each
// other.
AIModelConfig model(const std::string& id, std::vector<std::string> fallbacks = {}) {
  AIModelConfig model{.id = id, .enabled = true, .capabilities = {ModelCapability::text_chat}};
  if (!fallbacks.empty()) model.channel_routing = {.fallback_model_ids = std::move(fallbacks)};
  return model;
}

TEST(ModelRoutes, TheAnswerTakesItsShareOfTheWindow) {
  struct Case {
    std::optional<std::uint32_t> window, answer;
    std::uint32_t input;
  };
  // An absent window counts as 128,128: its quarter is 32,032, so 32,000 go to the answer and
  // 96,128 remain. 399,999 and 400,000 lie on either side of the step from 32,000 to 64,000, and
  // 40,000 and 40,001 on either side of the 40% limit.
  const Case cases[] = {
      {{}, {}, 96'128},          {400'000, {}, 336'000}, {399'999, {}, 367'999},
      {64'000, {}, 48'000},      {10'000, {}, 7'500},    {100'000, 40'000, 60'000},
      {100'000, 40'001, 76'000}, {100'000, 0, 76'000},
  };
  for (const auto& [window, answer, input] : cases) {
    EXPECT_EQ(input_budget({.context_window = window, .max_tokens = answer}), input)
        << window.value_or(0) << " " << answer.value_or(0);
  }
}

TEST(ModelRoutes, AFallbackHasToTakeWhateverComes) {
  AIModelConfig small = model("small");
  small.context_window = 32'000;
  AIModelConfig picture = model("picture");
  picture.capabilities = {ModelCapability::image_generation};
  // "twin" is there twice on purpose, to make its ID ambiguous.
  const std::vector<AIModelConfig> others = {
      model("good"), small, picture, model("twin"), model("twin"), model("routed", {"good"})};
  // An empty text stands for a route without failure. "picture" is refused for lacking text before
  // its capabilities are compared with those of the primary.
  const std::pair<std::vector<std::string>, const char*> cases[] = {
      {{"good"}, ""},
      {{"good", "good"}, "Channel routing requires distinct model configuration IDs"},
      {{"primary"}, "Channel routing requires distinct model configuration IDs"},
      {{"gone"}, "Fallback channel not found: gone"},
      {{"twin"}, "Ambiguous fallback channel: twin"},
      {{"picture"}, "Fallback channel does not generate text: picture"},
      {{"routed"}, "Nested channel routing is not supported: routed"},
      {{"small"}, "Fallback channel cannot preserve the primary input contract: small"},
  };
  for (const auto& [fallbacks, why] : cases) {
    EXPECT_EQ(failure_of([&] { channel_members(model("primary", fallbacks), others); }), why);
  }
}

TEST(ModelRoutes, PoolsRememberThatTheyChanged) {
  const auto pooled = [](std::vector<std::string> accounts, std::uint64_t revision) {
    AIModelConfig pool = model("pool");
    pool.auth = SubscriptionPoolAuth{.accounts = std::move(accounts), .revision = revision};
    return std::vector<AIModelConfig>{pool};
  };
  const auto stored = pooled({"a"}, 5);
  auto changed = pooled({"a", "b"}, 5);
  reconcile_account_pools(stored, changed, true);
  // Compared as JSON because AIModelConfig has no comparison of its own.
  EXPECT_EQ(to_json(changed), to_json(pooled({"a", "b"}, 6)));

  auto stale = pooled({"b"}, 4);
  EXPECT_NE(failure_of([&] { reconcile_account_pools(stored, stale, true); }), "");
  // The refused call threw before it set a revision, so `stale` still has 4. Now it is accepted
  // and gets 6, one more than the stored 5.
  reconcile_account_pools(stored, stale, false);
  EXPECT_EQ(to_json(stale), to_json(pooled({"b"}, 6)));
}

}  // namespace
}  // namespace brask
