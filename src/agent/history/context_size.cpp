/*
 * Estimates the tokens of a request from its text and JSON, and derives from the settings how many
 * it may have. Sizes add up in sixteenths of a token and are rounded up for each item. Where
 * digests show that a counted request is the beginning of this one, the service's number is taken
 * and only the rest estimated. The limits build on each other: window, room beside the reply,
 * threshold, shares.
 */
#include "agent/history/context_size.h"

#include <algorithm>
#include <array>
#include <span>

#include "agent/history/image_tokens.h"
#include "base/crypto/hash.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// Sizes are counted in parts of a token.
constexpr std::uint64_t kUnits = 16;

std::uint64_t tokens(std::uint64_t units) { return (units + kUnits - 1) / kUnits; }

// By the first byte of a character.
constexpr auto kCharacterUnits = [] {
  std::array<std::uint8_t, 256> units{};
  for (int c = 0; c < 256; ++c) {
    const bool is_sign = (c >= '!' && c <= '/') || (c >= ':' && c <= '@') ||
                         (c >= '[' && c <= '`') || (c >= '{' && c <= '~');
    // Four ASCII letters make a token; signs cost a little more. Bytes from 0x80 to 0xBF only
    // continue a UTF-8 character, whose first byte has paid for all: "€" costs 24 units, two of
    // them 3 tokens.
    units[c] = c < 0x80 ? (is_sign ? 5 : 4) : c < 0xC0 ? 0 : c < 0xE0 ? 14 : c < 0xF0 ? 24 : 32;
  }
  return units;
}();

std::uint64_t units_of(std::string_view text) {
  std::uint64_t units = 0;
  int blanks = 0;
  for (const char c : text) {
    // From the fifth blank in a row on, each costs 1: "a" and 100 spaces are 4 + 16 + 96 = 116
    // units, or 8 tokens.
    blanks = c == ' ' || c == '\t' ? blanks + 1 : 0;
    units += blanks > 4 ? 1 : kCharacterUnits[static_cast<std::uint8_t>(c)];  // as in indentation
  }
  return units;
}

std::uint64_t units_of(const Json& value, ProviderKind kind) {
  constexpr std::array<std::string_view, 4> kFree = {"encrypted_content", "thought_signature",
                                                     "thoughtSignature", "signature"};
  // The cost of a text, list or object itself: "word" takes 8 + 16 = 24 units, or 2 tokens.
  std::uint64_t units = 8;
  if (const auto text = value.text()) return units + units_of(*text);
  if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) units += units_of(item, kind) + 4;
    return units;
  }
  if (!value.object()) return 4 * write_json(value).size();
  // Must come before the members are walked, which would count the image's data as text. As a
  // multiple of kUnits, the estimate isn't changed by the rounding.
  if (is_image_part(value)) return estimate_image_tokens(value, kind) * kUnits;
  for (const auto& [name, member] : *value.object()) {
    const std::string_view key = name;
    if (std::ranges::find(kFree, key) != kFree.end()) continue;
    units += 4 * key.size() + 16 + units_of(member, kind);
  }
  return units;
}

std::uint64_t tokens_of(std::span<const Json> items, ProviderKind kind) {
  std::uint64_t all = 0;
  for (const Json& item : items) all += estimate_item_tokens(item, kind);
  return all;
}

std::string digest_of_items(std::span<const Json> items) {
  std::string text;
  for (const Json& item : items) {
    text += text.empty() ? '[' : ',';
    append_json(text, item);
  }
  return sha256_hex(text.empty() ? "[]" : text + ']');
}

std::string digest_of_frame(const ModelRequest& request) {
  return sha256_hex(write_json(JsonArray{request.config.model, to_word(request.config.provider),
                                         request.instructions, request.tools}));
}

// What the user has set for all models, or for this one.
CompactionBudgetSettings budget_of(const EngineSettings& config) {
  const CompactionConfig& all = config.compaction;
  CompactionBudgetSettings budget{all.threshold_tokens, all.reserve_tokens, all.keep_recent_tokens};
  // The key must match exactly, such as "anthropic/m". Each value is overridden by itself, and
  // those left unset keep the general one.
  const auto found =
      all.model_overrides.find(std::string(to_word(config.provider)) + "/" + config.model);
  if (found == all.model_overrides.end()) return budget;
  const CompactionBudgetSettings& own = found->second;
  if (own.threshold_tokens) budget.threshold_tokens = own.threshold_tokens;
  if (own.reserve_tokens) budget.reserve_tokens = own.reserve_tokens;
  if (own.keep_recent_tokens) budget.keep_recent_tokens = own.keep_recent_tokens;
  return budget;
}

}  // namespace

CompactionUsageCheckpoint CompactionUsageCheckpoint::of(const ModelRequest& request,
                                                        std::uint64_t tokens) {
  return {request.input.size(), digest_of_items(request.input), digest_of_frame(request), tokens};
}

bool goes_on(const ModelRequest& request, const std::optional<CompactionUsageCheckpoint>& last) {
  const std::span<const Json> items = request.input;
  // The count must be checked before first() is called, which needs it to lie within the items. 0
  // tokens count as never counted.
  return last && last->tokens != 0 && last->count <= items.size() &&
         last->request == digest_of_frame(request) &&
         last->prefix == digest_of_items(items.first(last->count));
}

std::uint64_t estimate_context_tokens(const ModelRequest& request,
                                      const std::optional<CompactionUsageCheckpoint>& last) {
  const ProviderKind kind = request.config.provider;
  const std::span<const Json> items = request.input;
  if (goes_on(request, last)) {
    return last->tokens + tokens_of(items.subspan(last->count), kind);
  }
  return tokens(units_of(request.instructions)) + tokens_of(request.tools, kind) +
         tokens_of(items, kind);
}

std::uint64_t estimate_item_tokens(const Json& item, ProviderKind kind) {
  return tokens(units_of(item, kind));
}

std::uint64_t context_window(const EngineSettings& config) {
  const std::uint64_t window = config.context_window.value_or(0);
  return window == 0 ? 128'000 : window;
}

std::uint64_t available_input_tokens(const EngineSettings& config) {
  const std::uint64_t window = context_window(config);
  std::uint64_t reply = window / 8;
  // The list ascends, so the largest that fits into a quarter of the window wins: 32'000 of
  // 128'000. Below a window of 32'000 none fits and the eighth stays.
  for (const std::uint64_t usual : {8'000, 16'000, 24'000, 32'000}) {
    if (usual <= window / 4) reply = usual;
  }
  if (window >= 400'000) reply = 64'000;
  reply = config.max_output_tokens.value_or(reply);
  // For 128'000 this is 128'000 - (32'000 + 10'000) = 86'000. A configured reply may exceed the
  // window; min() then gives 0 where the unsigned difference would wrap.
  return window - std::min(window, reply + std::min<std::uint64_t>(window / 10, 10'000));
}

std::uint64_t effective_threshold(const EngineSettings& config) {
  const CompactionBudgetSettings budget = budget_of(config);
  const std::uint64_t window = context_window(config);
  // The usual reserve is meant for large windows.
  const bool is_usual = *budget.reserve_tokens == CompactionConfig().reserve_tokens;
  // At most a sixth of the window, or half of it for a reserve other than the default, so the
  // subtraction below can't wrap.
  const std::uint64_t reserve = std::min(*budget.reserve_tokens, window / (is_usual ? 6 : 2));
  const std::uint64_t most =
      std::max<std::uint64_t>(1, std::min(available_input_tokens(config), window - reserve));
  const std::uint64_t wanted = budget.threshold_tokens.value_or(0);
  // A configured threshold can only lower the limit; 0 counts as unset.
  return wanted == 0 ? most : std::min(wanted, most);
}

WindowShares::WindowShares(const EngineSettings& config, std::uint64_t frame) {
  const std::uint64_t most = available_input_tokens(config);
  // A frame larger than `most` leaves 0 here and in all shares. With 86'000 and a frame of 6'000
  // it is 80'000, which gives 40'000 for results, 60'000 for `most_recent` and 10'000 for the
  // excerpt.
  conversation = most - std::min(most, frame);
  results = conversation / 2;
  recent = std::min(
      {*budget_of(config).keep_recent_tokens, effective_threshold(config) / 2, conversation / 2});
  most_recent = conversation - conversation / 4;
  excerpt = conversation / 8;
}

// Measured by the whole window, not by the room beside the reply: 16'000 of 128'000.
std::uint64_t most_fact_tokens(const EngineSettings& config) { return context_window(config) / 8; }

}  // namespace brask
