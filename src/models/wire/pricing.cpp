/*
 * Turns a model's name and the token counts of a reply into dollars. The name is cut down to a
 * family in the table, whose prices per million tokens become prices per token. The tokens are
 * then split into cached, fresh, cache-written and output ones, each with a rate of its own.
 * Prices given by the caller come before the table, and the service's own figure serves when
 * neither has any.
 */
#include "models/wire/pricing.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "models/release_suffix.h"

namespace brask {

namespace {

// Holds for families that name no threshold of their own, and for given prices that leave it out.
constexpr std::uint64_t kLongAbove = 272'000;

// US dollars per million tokens.
struct Rates {
  double input = 0;
  double cached_input = 0;
  double cache_write = 0;
  double output = 0;

  TokenRates per_token() const {
    return {input / 1e6, cached_input / 1e6, cache_write / 1e6, output / 1e6};
  }
};

// Names are compared with lowered text, so they must be in small letters here. An entry without
// long_rates keeps zeros there, which known_pricing takes as having none.
struct Family {
  std::string_view name;
  Rates rates;
  Rates long_rates = {};
  std::uint64_t long_above = kLongAbove;
};

// clang-format off
constexpr Family kFamilies[] = {
    {"gpt-6.2-astra", {8, 0.4, 10, 40}, {16, 0.8, 20, 60}},
    {"gpt-6.2-sol", {2, 0.1, 2.5, 10}, {4, 0.2, 5, 15}},
    {"gpt-6.1-sol", {2, 0.1, 2.5, 10}, {4, 0.2, 5, 15}},
    {"gpt-6.1-terra", {1, 0.05, 1.25, 5}, {2, 0.1, 2.5, 7.5}},
    {"gpt-6-astra", {10, 1, 12.5, 50}, {20, 2, 25, 75}},
    {"gpt-6-sol", {2, 0.2, 2.5, 10}, {4, 0.4, 5, 15}},
    {"gpt-6-luna", {0.1, 0.01, 0.125, 0.5}, {0.2, 0.02, 0.25, 0.75}},
    {"gpt-5.6-sol", {4, 0.4, 5, 20}, {8, 0.8, 10, 30}},
    {"gpt-5.6-terra", {2, 0.2, 2.5, 12}, {4, 0.4, 5, 18}},
    {"gpt-5.6-luna", {0.2, 0.02, 0.25, 1.2}, {0.4, 0.04, 0.5, 1.8}},
    {"gpt-5.4", {2.5, 0.25, 2.5, 15}},
    {"gpt-5.3-codex", {1.75, 0.175, 1.75, 14}},
    {"gpt-5.2", {1.75, 0.175, 1.75, 14}},
    {"gpt-5", {1.25, 0.125, 1.25, 10}},
    {"claude-fable-5-2", {8, 0.2, 10, 40}},
    {"claude-fable-5-1", {10, 0.25, 12.5, 50}},
    {"claude-fable-5", {10, 1, 12.5, 50}},
    {"claude-opus-5-5", {4, 0.2, 5, 20}},
    {"claude-opus-5", {5, 0.5, 6.25, 25}},
    {"claude-opus-4-8", {5, 0.5, 6.25, 25}},
    {"claude-opus-4-7", {5, 0.5, 6.25, 25}},
    {"claude-opus-4-6", {5, 0.5, 6.25, 25}},
    {"claude-opus-4-5", {5, 0.5, 6.25, 25}},
    {"claude-sonnet-5-5", {2, 0.2, 2.5, 10}},
    {"claude-sonnet-5", {2, 0.2, 2.5, 10}},
    {"claude-sonnet-4-6", {3, 0.3, 3.75, 15}},
    {"claude-sonnet-4-5", {3, 0.3, 3.75, 15}},
    {"claude-haiku-5-5", {0.1, 0.01, 0.125, 0.5}, {0.5, 0.05, 0.625, 2.5}, 100000},
    {"claude-haiku-4-5", {1, 0.1, 1.25, 5}},
    {"gemini-4-neon", {3, 0.15, 3, 15}},
    {"gemini-4-hydrogen", {1.5, 0.075, 1.5, 7.5}},
    {"gemini-4-carbon", {2, 0.1, 2, 10}},
    {"gemini-4-argon", {2, 0.1, 2, 10}},
    {"gemini-2.5-pro", {1.25, 0.125, 1.25, 10}, {2.5, 0.25, 2.5, 15}, 200000},
    {"gemini-2.5-flash", {0.3, 0.03, 0.3, 2.5}},
    {"gemini-2.5-flash-lite", {0.1, 0.01, 0.1, 0.4}},
    {"deepseek-v4-pro", {0.66, 0.022, 0.66, 1.98}},
    {"deepseek-v4.1-flash", {0.15, 0.003, 0.15, 0.6}},
    {"deepseek-v4-flash", {0.15, 0.003, 0.15, 0.6}},
    {"deepseek-chat", {0.28, 0.028, 0.28, 0.42}},
    {"deepseek-reasoner", {0.28, 0.028, 0.28, 0.42}},
    {"kimi-k3.1-pro", {2, 0.2, 2, 10}},
    {"kimi-k3", {2, 0.2, 3, 10}},
    {"kimi-k2.7-code", {0.6, 0.1, 0.6, 3.5}},
    {"kimi-k2.6", {0.6, 0.1, 0.6, 3}},
    {"qwen3.8-max", {2, 0.25, 2.5, 6}},
    {"qwen3.8-flash", {0.15, 0.016, 0.2, 0.47}},
    {"glm-5.3", {1.4, 0.26, 1.4, 4.4}},
    {"glm-5", {1, 0.2, 1, 3.2}},
    {"glm-4.7", {0.6, 0.11, 0.6, 2.2}},
    {"minimax-m3", {0.3, 0.06, 0.3, 1.2}, {0.6, 0.12, 0.6, 2.4}, 512000},
    {"minimax-m3.1-flash", {0.15, 0.015, 0.15, 0.6}},
    {"mistral-large-4", {0.7, 0.07, 0.7, 2.1}},
    {"gpt-oss-120b", {0.15, 0.075, 0.15, 0.6}},
    {"grok-4.7", {2, 0.5, 2, 6}, {4, 1, 4, 12}, 200000},
    {"grok-4", {3, 0.75, 3, 15}},
};
// clang-format on

const Family* find_family(std::string_view name) {
  const auto* family = std::ranges::find(kFamilies, name, &Family::name);
  return family == std::end(kFamilies) ? nullptr : family;
}

}  // namespace

std::string base_model(std::string_view model) {
  // The order matters: a "/" behind the "@" is gone before the last "/" is looked for, and a ":"
  // in front of that "/" doesn't cut the name. Where a mark is missing, npos leaves the text
  // whole, also in rfind, as npos + 1 is 0.
  model = model.substr(0, model.find('@'));
  model = model.substr(model.rfind('/') + 1);
  model = model.substr(0, model.find(':'));
  const std::string name = to_lower(model);
  if (find_family(name)) return name;
  // The first prefix in this list wins, not the first in the name: "glm-or-claude-x" gives
  // "claude-x". The result needn't be in the table.
  for (const char* prefix :
       {"claude-", "gemini-", "deepseek-", "kimi-", "qwen", "glm-", "minimax-", "grok-"}) {
    if (const auto at = name.find(prefix); at != name.npos) return name.substr(at);
  }
  std::string_view longest;
  for (const Family& family : kFamilies) {
    // The "-" in front makes the family begin at a word: "azure-gpt-6-astra" ends with
    // "gpt-6-astra", but "mygpt-6-astra" has no match.
    if (family.name.size() >= longest.size() && name.ends_with("-" + std::string(family.name))) {
      longest = family.name;
    }
  }
  // An unknown name comes back with its capitals, which is why known_pricing lowers it again.
  return std::string(longest.empty() ? model : longest);
}

std::optional<ModelPricing> known_pricing(std::string_view model) {
  const std::string name = to_lower(base_model(model));
  const Family* family = find_family(name);
  // Without its release a name may match where it didn't before: "azure-gpt-5-2025-08-07" ends
  // with no family, but "azure-gpt-5" leads to "gpt-5".
  if (!family) family = find_family(to_lower(base_model(without_release(name))));
  if (!family) return std::nullopt;
  ModelPricing pricing{family->rates.per_token(), {}, family->long_above};
  if (family->long_rates.output > 0) pricing.long_rates = family->long_rates.per_token();
  return pricing;
}

std::optional<double> compute_cost_usd(std::string_view model,
                                       const std::optional<ModelPricing>& pricing,
                                       const ReplyUsage& usage) {
  // Given prices replace the known ones as a whole; single rates aren't filled in from the table.
  const auto prices = pricing ? pricing : known_pricing(model);
  if (!prices) return usage.cost;
  // Input at the threshold still has the base rates. One token more moves the whole request to the
  // long ones, output included.
  const bool is_long =
      prices->long_rates && usage.input_tokens > prices->long_above.value_or(kLongAbove);
  const TokenRates& rates = is_long ? *prices->long_rates : prices->base;
  // The counts are unsigned, so a plain subtraction below zero would wrap to a huge number and a
  // huge cost.
  const auto less = [](std::uint64_t a, std::uint64_t b) { return a > b ? a - b : 0; };
  // Input tokens are taken to include the cached and the written ones: of 1000 with 600 cached and
  // 100 written, 300 are fresh. For "claude-sonnet-5" that makes 0.00012 + 0.0006 + 0.00025
  // dollars before output.
  const std::uint64_t fresh =
      less(less(usage.input_tokens, usage.cached_tokens), usage.cache_write_tokens);
  const auto cost = [](std::uint64_t tokens, double rate) {
    return static_cast<double>(tokens) * rate;
  };
  return cost(usage.cached_tokens, rates.cached_input) + cost(fresh, rates.input) +
         cost(usage.cache_write_tokens, rates.cache_write.value_or(rates.input)) +
         cost(usage.output_tokens, rates.output);
}

}  // namespace brask
