/*
 * Makes lists of presets out of what is known about vendors and names. The small builders turn
 * efforts, a switch or a token range into descriptors stamped with their owner; vendor_presets()
 * and usual_presets() choose what to feed them. The first goes by the address and needs an
 * official one. The second goes by the model's name and the format, and the first hands over to it
 * for older Claude models. Orders are spaced so that lists can be joined: the switch has 0 and 1,
 * efforts start at 10 and budgets at 30.
 */
#include "models/reasoning/reasoning_presets.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"
#include "models/public_catalog/vendor_endpoints.h"
#include "models/release_suffix.h"

namespace brask {

namespace {

using Family = ReasoningFamily;
using Efforts = std::vector<std::string>;

ReasoningPresetDescriptor preset(std::string id, std::string label, std::int32_t order,
                                 ReasoningPresetAction action, const PresetOwner& owner) {
  return {.id = std::move(id),
          .label = std::move(label),
          .order = order,
          .actions = {std::move(action)},
          .source = owner.source,
          .provider = owner.provider,
          .model = owner.model};
}

void append(ReasoningPresets& to, ReasoningPresets more) {
  std::ranges::move(more, std::back_inserter(to));
}

// "gpt-5" is the family of "gpt-5-mini" and "gpt-5.1", but not of "gpt-50".
bool is_of_family(std::string_view id, std::string_view family) {
  // The size is compared first, so the index stays inside the id.
  return id.starts_with(family) &&
         (id.size() == family.size() || id[family.size()] == '-' || id[family.size()] == '.');
}
bool is_of_family(std::string_view id, std::initializer_list<std::string_view> families) {
  return std::ranges::any_of(families, [&](auto family) { return is_of_family(id, family); });
}

// Older Claude models are told how many tokens they may think.
bool is_claude_with_budget(std::string_view id) {
  // The level rules out "claude-opus-4-6" (2), which the family test below would let in, since a
  // dash follows "claude-opus-4".
  return id.starts_with("claude-") && claude_level(id) <= 1 &&
         (contains_any(id, {"-3-7", "-3.7"}) ||
          is_of_family(id, {"claude-sonnet-4", "claude-opus-4", "claude-haiku-4"}));
}

}  // namespace

std::string effort_preset_id(std::string_view effort) {
  std::string id = to_lower(trim(effort));
  constexpr std::array kTaken = {"on", "off", "budget-max", "budget-high"};
  // The plain ids belong to the switch and the budgets. An effort called "on" becomes "effort-on",
  // while " High " is just "high".
  return std::ranges::find(kTaken, id) == kTaken.end() ? id : "effort-" + id;
}

std::string preset_label(std::string_view id) {
  std::string label(id);
  if (!label.empty()) label[0] = to_upper(label[0]);
  return label;
}

ReasoningPresets effort_presets(const Efforts& efforts, const PresetOwner& owner) {
  ReasoningPresets presets;
  for (const std::string& effort : efforts) {
    const std::string id = effort_preset_id(effort);
    const auto order = static_cast<std::int32_t>(10 + presets.size());
    presets.push_back(preset(id, preset_label(effort), order, EffortAction{effort}, owner));
  }
  return presets;
}

ReasoningPresets toggle_presets(const PresetOwner& owner) {
  return {preset("off", "Off", 0, ToggleAction{false}, owner),
          preset("on", "On", 1, ToggleAction{true}, owner)};
}

ReasoningPresets budget_presets(const BudgetOption& limits, std::optional<std::uint32_t> most,
                                std::uint32_t budget, ProviderKind format,
                                const PresetOwner& owner) {
  // The range goes from the option's least, but not below 1, up to the smallest of the three upper
  // limits; a limit that's missing gives way to `budget`.
  const std::uint32_t low = std::max(limits.min.value_or(1), 1u);
  std::uint32_t high = std::min({budget, limits.max.value_or(budget), most.value_or(budget)});
  // In the Anthropic format the budget has to be less than the whole reply. The inner min() keeps
  // a budget of 0 from wrapping round. With a least of 1024 and 32000 tokens, `high` is 31999 and
  // the middle 16511.
  if (format == ProviderKind::anthropic) high = std::min(high, budget - std::min(budget, 1u));
  if (high < low) return {};
  const std::uint32_t middle = low + (high - low) / 2;
  const auto largest = [&](std::int32_t order) {
    return preset("budget-max", "Budget max", order, BudgetTokensAction{high}, owner);
  };
  // Happens when `high` equals `low`: two presets would then mean the same, so there's one.
  if (middle == high) return {largest(30)};
  return {preset("budget-high", "Budget high", 30, BudgetTokensAction{middle}, owner), largest(31)};
}

ProviderKind ReasoningTarget::format() const { return kind_of_protocol(protocol, url); }

ReasoningFamily ReasoningTarget::family(std::string_view provider,
                                        std::string_view model_id) const {
  return reasoning_family(format(), provider, url, model_id);
}

std::string lookup_key(std::string_view model) {
  model = trim(model);
  // With no slash rfind() gives npos, and npos + 1 is 0, so nothing is removed.
  model.remove_prefix(model.rfind('/') + 1);
  const std::string lower = to_lower(model.substr(0, model.find_first_of("@:")));
  return std::string(without_release(lower));
}

bool is_other_than_chat(std::string_view key) {
  static constexpr std::string_view kWords[] = {
      "tts",       "veo",        "sora",       "embed",      "dalle",        "image",
      "rerank",    "imagen",     "whisper",    "embedder",   "reranker",     "imagegen",
      "embedding", "embeddings", "moderation", "transcribe", "transcription"};
  // "dall-e" is looked for apart, because the loop below would split it at the dash. An empty key
  // counts as no chat model.
  if (key.empty() || contains_any(key, {"dall-e"})) return true;
  constexpr std::string_view kLetters =
      "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
  for (std::size_t begin = 0; (begin = key.find_first_of(kLetters, begin)) != key.npos;) {
    // Whole runs of letters and digits are compared: "gpt-4o-mini-tts" is caught by "tts", but a
    // longer word that merely contains it wouldn't be.
    const std::size_t end = std::min(key.find_first_not_of(kLetters, begin), key.size());
    if (std::ranges::find(kWords, key.substr(begin, end - begin)) != std::end(kWords)) return true;
    begin = end;
  }
  return false;
}

std::optional<std::string_view> guessed_provider(std::string_view key) {
  if (is_of_family(key, {"gpt-5", "gpt-6", "o1", "o3", "o4", "astra", "codex"})) return "openai";
  if (key.starts_with("claude-")) return "anthropic";
  if (is_of_family(key, {"gemini-2.5", "gemini-3"})) return "google";
  if (is_of_family(key, {"kimi-k2", "kimi-k3"})) return "moonshotai";
  if (is_of_family(key, "qwen3")) return "alibaba";
  if (is_of_family(key, {"glm-5", "glm-4.5"})) return "zhipuai";
  if (is_deepseek_v4(key) || is_of_family(key, {"deepseek-r1", "deepseek-v3.2"}) ||
      key == "deepseek-reasoner") {
    return "deepseek";
  }
  return std::nullopt;
}

std::optional<std::string_view> provider_behind(const ReasoningTarget& target) {
  if (const auto official = official_provider(target.protocol, target.url)) return official;
  // The names can be empty, since in the Responses format the address alone decides whether it's
  // the Codex service.
  const bool codex = target.family("", "").kind == Family::codex;
  return codex ? std::optional<std::string_view>("openai") : std::nullopt;
}

// The switch collects what the vendor is known to take, and the lines after it drop what `can`
// doesn't allow. Without an official address there's nothing to go by.
ReasoningPresets vendor_presets(const ReasoningTarget& target, const ReasoningCapabilities& can) {
  const auto vendor = provider_behind(target);
  if (!vendor) return {};
  const std::string model = to_lower(trim(target.model));
  const Family family = target.family(*vendor, model);
  const PresetOwner owner = {ReasoningPresetSource::adapter_fallback, target.protocol, model};
  const auto budgets = [&](std::uint32_t least, std::optional<std::uint32_t> most = {}) {
    return budget_presets({least, most}, {}, target.output_budget, target.format(), owner);
  };

  Efforts efforts;
  std::optional<ReasoningPresets> budget;
  bool toggle = false;
  switch (family.kind) {
    case Family::dashscope:
      efforts = family.always_thinks ? Efforts{"low", "high", "max"} : Efforts{"high", "max"};
      toggle = true;
      budget = budgets(1);
      break;
    case Family::gemini3:
      efforts = {"low", "medium", "high"};
      if (family.special) efforts.insert(efforts.begin(), "minimal");
      break;
    case Family::gemini25:
      budget = budgets(1024);
      break;
    case Family::glm52:
      efforts = {"high", "max"};
      toggle = true;
      break;
    case Family::glm53:
      efforts = {"low", "high", "max"};
      break;
    case Family::deepseek:
      // The efforts listed are those that translated_effort() leaves as they are, so no two
      // presets come to the same thing: "medium" would turn into "high" here.
      efforts = {"high", "max"};
      if (family.special) efforts.insert(efforts.begin(), "low");
      if (is_newest_deepseek_flash(model)) efforts = {"low", "high", "xhigh", "max"};
      toggle = true;
      break;
    case Family::claude:
      // Level 0 has no efforts. Models with a budget get the generic steps of usual_presets(),
      // which bypass the filter below; the rest get nothing.
      if (family.level == 0)
        return is_claude_with_budget(model) ? usual_presets(target, model) : ReasoningPresets();
      efforts = {"low", "medium", "high"};
      if (family.level == 1) {
        toggle = true;
        budget = budgets(1024);
      }
      break;
    case Family::siliconflow:
      efforts = {"high", "max"};
      toggle = true;
      budget = budgets(128, 32768);
      break;
    case Family::codex:
      // Models without listed efforts fall through to the names below. "gpt-5.4" never does, so
      // its list with "none" is for OpenAI addresses other than the Codex service.
      if (has_codex_efforts(model)) {
        efforts = {"low", "medium", "high"};
        break;
      }
      [[fallthrough]];
    default:
      if (*vendor == "openai" && model == "gpt-5.2-pro") efforts = {"medium", "high", "xhigh"};
      if (*vendor == "openai" && model == "gpt-5.4") {
        efforts = {"none", "low", "medium", "high", "xhigh"};
      }
  }
  ReasoningPresets presets;
  if (toggle && can.toggle) append(presets, toggle_presets(owner));
  if (can.effort) append(presets, effort_presets(efforts, owner));
  if (budget && can.budget_tokens) append(presets, *std::move(budget));
  return presets;
}

// Chooses either a ladder of efforts or a token range; with a range, the ladder's names become
// steps through it. The owner is generic, as the vendor is merely guessed from the name.
ReasoningPresets usual_presets(const ReasoningTarget& target, std::string_view key) {
  if (!provider_kind_of_catalog(target.protocol) || is_other_than_chat(key)) return {};
  const ProviderKind format = target.format();
  const std::string_view vendor = guessed_provider(key).value_or("");
  const PresetOwner owner = {ReasoningPresetSource::adapter_fallback,
                             std::string(ReasoningPresetDescriptor::kGeneric), std::string(key)};
  struct Range {
    std::uint32_t low;
    std::uint32_t high;
  };
  Efforts ladder = {"low", "medium", "high", "max"};
  std::optional<Range> budget;
  bool can_be_off = false;
  const std::uint32_t most = target.output_budget;
  if (format == ProviderKind::gemini) {
    const bool pro = contains_any(key, {"-pro"});
    if (vendor.empty()) {
      budget = {1, most};
    } else if (vendor == "google" && key.starts_with("gemini-2.5-")) {
      budget = {pro ? 128u : 512u, std::min(most, pro ? 32768u : 24576u)};
    } else if (vendor == "google") {
      ladder = key.starts_with("gemini-3-pro") ? Efforts{"low", "high"}
                                               : Efforts{"low", "medium", "high"};
    }
  } else if (format == ProviderKind::anthropic) {
    if (vendor == "anthropic" && is_claude_with_budget(key)) {
      budget = {1024, most - std::min(most, 1u)};
    } else if (vendor == "anthropic" && key.starts_with("claude-sonnet-4")) {
      ladder = {"low", "medium", "high"};
    }
  } else if (vendor == "openai") {
    ladder = {"low", "medium", "high", "xhigh", "max"};
  } else if (format == ProviderKind::openai_chat && vendor == "zhipuai" && is_glm53(key)) {
    ladder = {"low", "high", "max"};
  } else if (format == ProviderKind::openai_chat && !vendor.empty()) {
    can_be_off = vendor != "anthropic" && vendor != "google";
  }

  ReasoningPresets presets;
  if (can_be_off) presets.push_back(toggle_presets(owner).front());
  if (!budget) {
    append(presets, effort_presets(ladder, owner));
    return presets;
  }
  // A reply too small for the least budget, say 1000 tokens where 1024 are needed, leaves nothing
  // to offer.
  if (budget->high < budget->low) return presets;
  std::optional<std::uint32_t> last;
  ReasoningPresets steps = effort_presets(ladder, owner);
  for (std::size_t at = 0; at < steps.size(); ++at) {
    // Spreads the ladder evenly, both ends included: from 1024 to 31999 the steps are 1024, 11349,
    // 21674 and 31999. The product is taken in 64 bits, as it may not fit in 32. A range always
    // comes with the full ladder of four, so the divisor is 3.
    const auto tokens = static_cast<std::uint32_t>(
        budget->low + at * std::uint64_t(budget->high - budget->low) / (steps.size() - 1));
    // A narrow range repeats itself: from 1 to 2 the steps are 1, 1, 1 and 2, and just "low" and
    // "max" are kept.
    if (last == tokens) continue;
    last = tokens;
    steps[at].actions = {BudgetTokensAction{tokens}};
    presets.push_back(std::move(steps[at]));
  }
  return presets;
}

}  // namespace brask
