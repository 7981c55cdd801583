/*
 * Decides from the host in the configured address and from the bare name of the model what a chat
 * service expects. The constructor settles the lasting answers once, such as whether earlier
 * reasoning goes back to the service and whether cache marks are set. reasoning_members later
 * reads the same host and model to choose the members that switch thinking on or off or set its
 * effort. Its rules are tried in turn and the first that fits returns, so their order is part of
 * the result.
 */
#include "models/wire/chat_dialect.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

using Names = std::initializer_list<std::string_view>;

bool starts_with_any(std::string_view text, Names beginnings) {
  return std::ranges::any_of(beginnings, [&](auto name) { return text.starts_with(name); });
}
bool ends_with_any(std::string_view text, Names ends) {
  return std::ranges::any_of(ends, [&](auto name) { return text.ends_with(name); });
}

// Compared by its end, so that a host with a customer's name in front of openai.azure.com counts
// as well.
bool is_openai(std::string_view host) {
  return ends_with_any(host, {"openai.com", "openai.azure.com"});
}
bool is_open_router(std::string_view host) { return host.find("openrouter.ai") != host.npos; }
bool is_google(std::string_view host) {
  return host.find("generativelanguage.googleapis.com") != host.npos;
}
bool is_deepseek(std::string_view host) { return ends_with_any(host, {"api.deepseek.com"}); }
bool is_moonshot(std::string_view host) {
  return ends_with_any(host, {"api.moonshot.ai", "api.moonshot.cn", "api.kimi.com", "api.kimi.ai"});
}
bool is_zhipu(std::string_view host) { return ends_with_any(host, {"bigmodel.cn", "api.z.ai"}); }
bool is_minimax(std::string_view host) {
  return ends_with_any(host, {"minimax.io", "minimaxi.com", "minimax.chat"});
}
bool is_alibaba(std::string_view host) {
  return ends_with_any(host, {"dashscope.aliyuncs.com", "dashscope-intl.aliyuncs.com"});
}
bool is_mistral(std::string_view host) { return ends_with_any(host, {"api.mistral.ai"}); }
bool is_groq(std::string_view host) { return ends_with_any(host, {"api.groq.com"}); }

// "coder-2" of "Acme/Coder-2@team1".
std::string bare_model(std::string_view name) {
  // Without a slash rfind gives npos, and adding 1 wraps around to 0, so nothing is cut off.
  name.remove_prefix(name.rfind('/') + 1);
  return to_lower(name.substr(0, name.find('@')));
}

}  // namespace

ChatDialect::ChatDialect(const EngineSettings& config, const WireItems& conversation)
    : host(url_host(config.api_base).value_or("")), model(bare_model(config.model)) {
  // Anchored at the front, so a beginning is enough: "glm-4.5-air" matches here and "glm-4.1"
  // doesn't. Being static, the patterns are compiled once.
  static const RE2 kInterleaves(
      R"((?i)^(?:deepseek-(?:reasoner|r\d|v3\.2|v[4-9]|flash)|kimi-k[2-9]|glm-(?:4\.[5-9]|[5-9])|)"
      R"(minimax-m[2-9]|qwen[3-9]|qwq))");
  static const RE2 kMissesReasoning(
      R"((?i)^(?:deepseek-(?:reasoner|r\d|v[4-9])|kimi-k[2-9]|glm-))");

  const bool strict_host = is_deepseek(host) || is_moonshot(host) || is_zhipu(host);
  // Set in every mode of send_reasoning, unlike echo_reasoning below.
  fill_reasoning = strict_host || RE2::PartialMatch(model, kMissesReasoning);
  if (config.send_reasoning == SendReasoningMode::always) {
    echo_reasoning = true;
  } else if (config.send_reasoning == SendReasoningMode::automatic) {
    // One sign is enough. An item that carries reasoning_details counts even where neither host
    // nor model is known.
    echo_reasoning = strict_host || is_minimax(host) || is_alibaba(host) || is_open_router(host) ||
                     RE2::PartialMatch(model, kInterleaves) ||
                     std::ranges::any_of(conversation, [](const Json& item) {
                       return item.find("reasoning_details") != nullptr;
                     });
  }
  mistral = is_mistral(host) ||
            starts_with_any(model, {"mistral", "codestral", "devstral", "ministral", "pixtral"});
  brief_ids = is_openai(host);
  // Looks for the vendor in the configured name, since bare_model has cut off what stands before
  // the last slash.
  mark_for_cache =
      is_open_router(host) && (to_lower(config.model).find("anthropic/") != std::string::npos ||
                               model.starts_with("claude-"));
}

JsonObject ChatDialect::reasoning_members(const EngineSettings& config) const {
  const std::string effort(trim(config.reasoning_effort.value_or("")));
  if (effort.empty()) return {};
  const bool off = effort == "off" || effort == "none";
  const std::string effort_or_none = off ? "none" : effort;
  const auto is = [&](Names beginnings) { return starts_with_any(model, beginnings); };
  const auto thinking = [](const char* type) -> JsonObject {
    return {{"thinking", {{"type", type}}}};
  };
  const auto switched = [&] { return thinking(off ? "disabled" : "enabled"); };
  const auto effort_unless_off = [&] {
    return off ? JsonObject() : JsonObject{{"reasoning_effort", effort}};
  };

  // Comes first, because this service passes on models of many makers, whose names would match the
  // rules below.
  if (is_open_router(host)) return {{"reasoning", {{"effort", effort_or_none}}}};
  if (is_deepseek(host) || is({"deepseek-reasoner", "deepseek-v3.2", "deepseek-v4"})) {
    JsonObject members = switched();
    if (!off && is({"deepseek-v4", "deepseek-flash"})) members.set("reasoning_effort", effort);
    return members;
  }
  if (is_moonshot(host) || is({"kimi-k2", "kimi-k3"})) {
    // k3 takes an effort, k2.7 is told "enabled" even when the effort is off, k2.5 and k2.6 can be
    // switched, and other models get nothing.
    if (is({"kimi-k3"})) return effort_unless_off();
    if (is({"kimi-k2.7"})) return thinking("enabled");
    return is({"kimi-k2.5", "kimi-k2.6"}) ? switched() : JsonObject();
  }
  if (is_zhipu(host) || is({"glm-4.5", "glm-4.6", "glm-4.7", "glm-5"})) {
    // glm-5.3 isn't switched off: with "none" it is still told "enabled", just without an effort.
    if (!is({"glm-5.3"})) return switched();
    JsonObject members = thinking("enabled");
    if (!off) members.set("reasoning_effort", effort);
    return members;
  }
  if (is_minimax(host) || is({"minimax-m2", "minimax-m3"})) {
    // "minimax-m3.1" also begins with "minimax-m3", so it has to be ruled out by name.
    if (!is({"minimax-m3"}) || is({"minimax-m3.1"})) return {};
    return thinking(off ? "disabled" : "adaptive");
  }
  if (is_alibaba(host)) {
    JsonObject members = {{"enable_thinking", !off}};
    if (!off && is({"qwen3.8", "qwen4"})) members.set("reasoning_effort", effort);
    return members;
  }
  // These names have to be tried before the host, or the empty answer for the rest of Mistral's
  // models would catch them.
  if (is({"mistral-large-4"})) return effort_unless_off();
  if (is({"mistral-medium-3", "mistral-medium-26"})) return {{"reasoning_effort", effort_or_none}};
  if (is_mistral(host)) return {};
  if (is_groq(host) && is({"gpt-oss"})) return effort_unless_off();
  if (is_groq(host) && is({"qwen3"})) return {{"reasoning_effort", effort_or_none}};
  if (is_google(host)) return effort_unless_off();
  // Left for models that no rule above has caught. A qwen3 at Alibaba or Groq, for example, has
  // been answered already.
  if (is({"gemini-2.5", "gemini-3", "gemini-4", "o1", "o3", "o4", "gpt-5", "gpt-6", "grok-3-mini",
          "grok-4", "qwen3", "qwen4"})) {
    return {{"reasoning_effort", effort}};
  }
  return {};
}

}  // namespace brask
