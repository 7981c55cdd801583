/*
 * Sorts a model into a family from the format, the provider's name, the address and the model's
 * id, and answers from that family what can be said to it and in which words. reasoning_family()
 * comes first; its result goes into reasoning_capabilities(), translates_efforts() and
 * translated_effort(). What `special` and `level` mean depends on `kind`, so they are read
 * together with it. The tests on ids compare them as they are, so whoever calls those has to trim
 * and lower-case first.
 */
#include "models/reasoning/reasoning_family.h"

#include <algorithm>
#include <compare>
#include <span>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "models/public_catalog/vendor_endpoints.h"

namespace brask {

namespace {

using Family = ReasoningFamily;

bool is_any(std::string_view text, std::initializer_list<std::string_view> words) {
  return std::ranges::find(words, text) != words.end();
}

struct Version {
  // The defaulted comparison goes by the order of the members, so `major` has to stay in front:
  // 4.10 is more than 4.9, and 5.0 more than both.
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  auto operator<=>(const Version&) const = default;
};

// Of "claude-opus-4-5" the 4.5. What follows may also be the date of a release.
std::optional<Version> claude_version(std::string_view model, std::string_view family) {
  const std::string prefix = "claude-" + std::string(family) + "-";
  if (!model.starts_with(prefix)) return std::nullopt;
  model.remove_prefix(prefix.size());
  // Reads up to the next dash or dot and drops that too. Both positions are capped at the size, so
  // the last part doesn't run past the end.
  const auto next = [&] {
    const std::size_t end = std::min(model.find_first_of("-."), model.size());
    const auto number = parse_number<std::uint32_t>(model.substr(0, end));
    model.remove_prefix(std::min(end + 1, model.size()));
    return number;
  };
  const auto major = next();
  if (!major) return std::nullopt;
  // A second number from 1000 up counts as a date and leaves the minor version 0, as a missing one
  // does. After "4-5-" a date isn't even read, since two numbers are enough.
  constexpr std::uint32_t kLeastDate = 1000;
  const std::uint32_t minor = next().value_or(0);
  return Version{*major, minor < kLeastDate ? minor : 0};
}

bool thinks_minimally(std::string_view model) {
  return model.starts_with("gemini-3.1-") && !contains_any(model, {"pro"});
}

bool is_flash_deepseek(std::string_view model) {
  return is_newest_deepseek_flash(model) || is_any(model, {"deepseek-v4-flash", "deepseek-flash"});
}

Family gemini_family(std::string_view model) {
  if (model.starts_with("gemini-3-") || model.starts_with("gemini-3.1-")) {
    return {.kind = Family::gemini3, .special = thinks_minimally(model)};
  }
  if (!model.starts_with("gemini-2.5-")) return {};
  return {.kind = Family::gemini25, .special = model.starts_with("gemini-2.5-flash")};
}

bool is_codex_service(std::string_view url) {
  if (vendor_at(url) != Vendor::chatgpt) return false;
  // The result is dereferenced without a test of its own, so the vendor has to be tested before
  // this.
  const std::string path(split_url(trim(url))->path);
  return is_any(without_slashes_at_end(path),
                {"/backend-api/codex", "/backend-api/codex/responses"});
}

struct Translation {
  std::string_view effort;
  std::string_view word;
};

std::optional<std::string_view> look_up(std::string_view effort,
                                        std::span<const Translation> words) {
  const std::string wanted = to_lower(trim(effort));
  const auto found = std::ranges::find(words, wanted, &Translation::effort);
  // The word is a view of a string literal, so it outlives a table that was built inside the
  // calling function.
  return found == words.end() ? std::nullopt : std::optional(found->word);
}

constexpr Translation kGlm52[] = {
    {"low", "high"}, {"medium", "high"}, {"high", "high"}, {"xhigh", "max"}, {"max", "max"}};
// There is no "medium" here, so looking that up gives nothing, while kGlm52 raises it to "high".
constexpr Translation kGlm53[] = {
    {"low", "low"}, {"high", "high"}, {"xhigh", "max"}, {"max", "max"}};

}  // namespace

bool is_newest_deepseek_flash(std::string_view model) {
  return is_any(model, {"deepseek-v4.1-flash", "deepseek-v4-1-flash"});
}
bool is_deepseek_v4(std::string_view model) {
  return is_flash_deepseek(model) || model == "deepseek-v4-pro";
}
bool is_glm52(std::string_view model) { return is_any(model, {"glm-5.2", "glm-5-2", "glm-5p2"}); }
bool is_glm53(std::string_view model) {
  return is_any(model, {"glm-5.3", "glm-5-3", "glm-5p3", "glm-5.3-flash", "glm-5-3-flash"});
}

// The steps of a family go from the newest down, because the first one that the version reaches
// decides: "claude-sonnet-4-6" fails 4.7, meets 4.6 and gets 2. Names with the version in front,
// such as "claude-3-7-sonnet", get 0, as do versions below the last step.
int claude_level(std::string_view model) {
  if (model.starts_with("claude-mythos") || model.starts_with("claude-fable")) return 4;
  struct Step {
    std::string_view family;
    Version since;
    int level;
  };
  static constexpr Step kSteps[] = {{"opus", {4, 7}, 3},   {"opus", {4, 6}, 2},
                                    {"opus", {4, 5}, 1},   {"sonnet", {4, 7}, 3},
                                    {"sonnet", {4, 6}, 2}, {"haiku", {4, 7}, 3}};
  for (const Step& step : kSteps) {
    const auto version = claude_version(model, step.family);
    if (version && *version >= step.since) return step.level;
  }
  return 0;
}

// Listed names are decided first, for and against, so "gpt-5.6" is refused though its version is
// high enough. The rest need 5.5 or later, with both numbers written.
bool has_codex_efforts(std::string_view model) {
  if (is_any(model, {"gpt-5-codex", "gpt-5.3-codex-spark", "gpt-5.4", "gpt-5.4-mini"})) return true;
  if (is_any(model, {"gpt-5.6", "gpt-5.5-pro"}) || !model.starts_with("gpt-")) return false;
  // Without a second dash find() gives npos, and npos - 4 is still more than any length, so
  // "gpt-5.5" yields "5.5".
  const std::string_view version = model.substr(4, model.find('-', 4) - 4);
  const std::size_t dot = version.find('.');
  if (dot == version.npos) return false;
  const auto major = parse_number<std::uint32_t>(version.substr(0, dot));
  const auto minor = parse_number<std::uint32_t>(version.substr(dot + 1));
  return major && minor && Version{*major, *minor} >= Version{5, 5};
}

// The order of the tests decides. The Gemini and Responses formats settle the family before any
// vendor is looked at, and DeepSeek and GLM are tried before the Anthropic format, or their models
// would be taken for Claude there.
ReasoningFamily reasoning_family(ProviderKind format, std::string_view provider_name,
                                 std::string_view url, std::string_view model_id) {
  const std::string provider = to_lower(trim(provider_name));
  const std::string model = to_lower(trim(model_id));
  if (format == ProviderKind::gemini) return gemini_family(model);
  if (format == ProviderKind::openai_responses) {
    return {.kind = is_codex_service(url) ? Family::codex : Family::other};
  }

  const auto vendor = vendor_at(url);
  if (provider == "deepseek" || vendor == Vendor::deepseek || is_deepseek_v4(model)) {
    return {.kind = Family::deepseek, .special = is_flash_deepseek(model)};
  }
  // Unlike DeepSeek V4, these need the vendor as well as the id; other GLM models fall through to
  // the tests below.
  if (provider == "zhipuai" || vendor == Vendor::zhipu) {
    if (is_glm53(model)) return {.kind = Family::glm53};
    if (is_glm52(model)) return {.kind = Family::glm52};
  }
  if (format == ProviderKind::anthropic) {
    return {.kind = Family::claude, .level = claude_level(model)};
  }
  if (is_any(provider, {"gemini", "google", "anthropic", "gemini-native", "gemini_native"})) {
    return {.kind = Family::native};
  }
  if (is_any(provider, {"aliyun", "alibaba", "dashscope"}) || vendor == Vendor::dashscope) {
    const bool glm53 = contains_any(model, {"glm-5.3", "glm-5-3"});
    return {.kind = Family::dashscope,
            .special = glm53 || contains_any(model, {"deepseek-v4"}),
            .always_thinks = glm53};
  }
  if (is_any(provider, {"siliconflow", "silicon_flow"}) || vendor == Vendor::siliconflow) {
    return {.kind = Family::siliconflow,
            .special = contains_any(model, {"deepseek-v4", "glm-5.2", "glm-5-2"})};
  }
  return {};
}

ReasoningCapabilities reasoning_capabilities(const ReasoningFamily& family, ProviderKind format) {
  const bool native_format = format == ProviderKind::anthropic || format == ProviderKind::gemini;
  switch (family.kind) {
    case Family::deepseek:
    case Family::glm52:
      return {.effort = true, .toggle = true};
    case Family::glm53:
    case Family::gemini3:
      return {.effort = true};
    case Family::dashscope:
      return {.effort = family.special, .toggle = !family.always_thinks, .budget_tokens = true};
    case Family::siliconflow:
      return {.effort = family.special, .toggle = true, .budget_tokens = true};
    case Family::claude:
      // From level 3 on a Claude model can neither be switched off nor be given a budget, and
      // efforts are all that's left.
      return {.effort = true, .toggle = family.level < 3, .budget_tokens = family.level < 3};
    case Family::gemini25:
      return {.toggle = family.special, .budget_tokens = true};
    case Family::codex:
      return {.effort = true, .toggle = true, .null_effort_is_none = true};
    case Family::native:
      return {};
    case Family::other:
      return {.effort = true,
              .toggle = true,
              .budget_tokens = native_format,
              .null_effort_is_none = format == ProviderKind::openai_responses};
  }
  return {};
}

bool translates_efforts(const ReasoningFamily& family) {
  switch (family.kind) {
    case Family::deepseek:
    case Family::glm52:
    case Family::glm53:
      return true;
    case Family::dashscope:
    case Family::siliconflow:
      return family.special;
    default:
      return false;
  }
}

// Has no test for families without words of their own: they would be looked up in kGlm52.
// translates_efforts() has to be asked first.
std::optional<std::string_view> translated_effort(const ReasoningFamily& family,
                                                  std::string_view model, std::string_view effort) {
  if (family.kind == Family::glm53 || (family.kind == Family::dashscope && family.always_thinks)) {
    return look_up(effort, kGlm53);
  }
  if (family.kind != Family::deepseek) return look_up(effort, kGlm52);
  const bool newest = is_newest_deepseek_flash(to_lower(trim(model)));
  // "deepseek-v4-pro" is told "high" for both "low" and "xhigh"; a flash model keeps "low", and
  // the newest flash keeps "xhigh" too.
  const Translation words[] = {{"low", family.special ? "low" : "high"},
                               {"medium", "high"},
                               {"high", "high"},
                               {"xhigh", newest ? "xhigh" : "high"},
                               {"max", "max"}};
  return look_up(effort, words);
}

std::optional<std::string_view> gemini_thinking_level(std::string_view model,
                                                      std::string_view effort) {
  // "minimal" rises to LOW where the model can't go that low, and what lies above "high" ends at
  // HIGH. Other words, "none" among them, give nothing.
  const Translation words[] = {
      {"minimal", thinks_minimally(to_lower(trim(model))) ? "MINIMAL" : "LOW"},
      {"low", "LOW"},
      {"medium", "MEDIUM"},
      {"high", "HIGH"},
      {"xhigh", "HIGH"},
      {"max", "HIGH"}};
  return look_up(effort, words);
}

}  // namespace brask
