// The entries of "ai.models": one configured model each, and how it is reached.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The words below follow the order of these values, one for one. A new value has to go to the same
// place in both lists, or the words after it belong to the wrong values.
enum class ModelCapability {
  text_chat,
  image_understanding,
  image_generation,
  embedding,
  search,
  code_specialized,
  function_calling,
  speech_recognition
};
// The parameter has no name because only its type matters: it picks the overload for this enum.
constexpr auto words(ModelCapability) {
  return std::array{"text_chat", "image_understanding", "image_generation", "embedding",
                    "search",    "code_specialized",    "function_calling", "speech_recognition"};
}

// Stands in for an entry's list of capabilities while that is empty. Some names are those of
// capabilities too, which the scoped enums keep apart.
enum class ModelCategory {
  general_chat,
  multimodal,
  image_generation,
  embedding,
  search_enhanced,
  code_specialized,
  speech_recognition
};
constexpr auto words(ModelCategory) {
  return std::array{"general_chat",    "multimodal",       "image_generation",  "embedding",
                    "search_enhanced", "code_specialized", "speech_recognition"};
}

// Shared by the two kinds of subscription below, one account or a pool. Its words are in the same
// order as the values.
enum class SubscriptionProvider {
  codex,
  antigravity,
  opencode,
  grok,
  hermes,
  workbuddy,
  workbuddy_ai,
  zcode,
  zcode_cn
};
constexpr auto words(SubscriptionProvider) {
  return std::array{"codex",     "antigravity",  "opencode", "grok",    "hermes",
                    "workbuddy", "workbuddy_ai", "zcode",    "zcode_cn"};
}

enum class OpenCodePlan { zen, go };
constexpr auto words(OpenCodePlan) { return std::array{"zen", "go"}; }

// The model has its own API key.
struct ApiKeyAuth {
  static constexpr std::string_view tag = "api_key";
  // Has nothing to read or write: the key itself is in AIModelConfig::api_key.
  static void fields(auto&, auto&) {}
  bool operator==(const ApiKeyAuth&) const = default;
};

// A signed-in subscription account serves it.
struct SubscriptionAuth {
  static constexpr std::string_view tag = "subscription";
  // Starts out as codex, the first value. Were it not required below, an entry that leaves it out
  // would pass for a codex subscription.
  SubscriptionProvider provider{};
  std::optional<OpenCodePlan> plan;
  std::optional<std::string> account_id;

  // Both parameters are templates, so one list of fields fits a const record as well as one that
  // is to be filled.
  static void fields(auto& f, auto& it) {
    f("provider", it.provider, required);
    f("plan", it.plan);
    f("account_id", it.account_id);
  }
  bool operator==(const SubscriptionAuth&) const = default;
};

// Several accounts of one service serve it.
struct SubscriptionPoolAuth {
  static constexpr std::string_view tag = "subscription_pool";
  SubscriptionProvider provider{};
  // Must be distinct, non-blank and without surrounding whitespace. reconcile_account_pools checks
  // that for a pool that is new or changed.
  std::vector<std::string> accounts;
  std::uint64_t revision = 0;  // rises whenever the pool changes

  static void fields(auto& f, auto& it) {
    f("provider", it.provider, required);
    f("accounts", it.accounts);
    f("revision", it.revision);
  }
  // Takes in the revision and the order of the accounts. reconcile_account_pools passes over a
  // pool that equals the stored one by this comparison.
  bool operator==(const SubscriptionPoolAuth&) const = default;
};

// The member "type" of the record tells which of the three it is, by their tags. The inherited
// constructors allow an alternative to be assigned directly, as in model.auth =
// SubscriptionPoolAuth{...}.
struct AuthConfig : Tagged<"type", ApiKeyAuth, SubscriptionAuth, SubscriptionPoolAuth> {
  using Tagged::Tagged;
};

enum class ResponsesTransport { http, websocket };
constexpr auto words(ResponsesTransport) { return std::array{"http", "websocket"}; }

enum class ResponsesContextMode { full, incremental };
constexpr auto words(ResponsesContextMode) { return std::array{"full", "incremental"}; }

// Settings that are left out mean plain HTTP with the full context.
struct ResponsesRequestSettings {
  ResponsesTransport transport = ResponsesTransport::http;
  ResponsesContextMode context = ResponsesContextMode::full;

  static void fields(auto& f, auto& it) {
    f("transport", it.transport);
    f("context", it.context);
  }
};

// What choosing a reasoning preset does to a request.
struct EffortAction {
  static constexpr std::string_view tag = "effort";
  static constexpr bool closed = true;
  // A blank value can be read, but ReasoningConfig::fault reports it if the preset is enabled.
  std::string value;
  static void fields(auto& f, auto& it) { f("value", it.value, required); }
};
struct ToggleAction {
  static constexpr std::string_view tag = "toggle";
  static constexpr bool closed = true;
  bool enabled = false;
  static void fields(auto& f, auto& it) { f("enabled", it.enabled, required); }
};
struct BudgetTokensAction {
  static constexpr std::string_view tag = "budget_tokens";
  static constexpr bool closed = true;
  // The 0 it starts with isn't a valid budget: in an enabled preset ReasoningConfig::fault asks
  // for more than 0.
  std::uint32_t value = 0;
  static void fields(auto& f, auto& it) { f("value", it.value, required); }
};
struct RequestPatchAction {
  static constexpr std::string_view tag = "request_patch";
  static constexpr bool closed = true;
  // The type admits any JSON value. That it has to be an object is a matter for
  // ReasoningConfig::fault, not for reading.
  Json body;
  static void fields(auto& f, auto& it) { f("body", it.body, required); }
};
// An enabled preset needs at least one action and may hold one each of effort, toggle and
// budget_tokens, but several request patches.
struct ReasoningPresetAction
    : Tagged<"type", EffortAction, ToggleAction, BudgetTokensAction, RequestPatchAction> {
  using Tagged::Tagged;
};

struct ReasoningPreset {
  static constexpr bool closed = true;
  std::string id;
  std::optional<std::string> label;
  std::optional<std::int32_t> order;
  bool disabled = false;
  std::vector<ReasoningPresetAction> actions;

  static void fields(auto& f, auto& it) {
    // Not required, so a preset without an ID can be read with an empty one, which
    // ReasoningConfig::fault then reports along with its index.
    f("id", it.id);
    f("label", it.label);
    f("order", it.order);
    // Written only when true, so an enabled preset doesn't mention it.
    f("disabled", it.disabled, omit_if(!it.disabled));
    f("actions", it.actions, omit_if(it.actions.empty()));
  }
};

// Where further presets come from.
struct AutoCatalog {
  static constexpr std::string_view tag = "auto";
  static void fields(auto&, auto&) {}
};
// Names one model in the models.dev catalog. Both parts have to be non-blank for
// ReasoningConfig::fault to accept them.
struct ModelsDevCatalog {
  static constexpr std::string_view tag = "models_dev";
  std::string provider;
  std::string model;
  static void fields(auto& f, auto& it) {
    f("provider", it.provider, required);
    f("model", it.model, required);
  }
};
// The word in the document is "disabled", unlike the name of the type.
struct NoCatalog {
  static constexpr std::string_view tag = "disabled";
  static void fields(auto&, auto&) {}
};
struct ReasoningCatalogBinding : Tagged<"source", AutoCatalog, ModelsDevCatalog, NoCatalog> {
  using Tagged::Tagged;
};

// Reading it doesn't judge it: IDs that are doubled or blank get this far, and whoever needs sound
// presets has to ask fault().
struct ReasoningConfig {
  static constexpr bool closed = true;
  ReasoningCatalogBinding catalog;
  std::optional<std::string> default_preset;
  std::vector<ReasoningPreset> presets;

  static void fields(auto& f, auto& it) {
    f("catalog", it.catalog);
    f("default_preset", it.default_preset);
    f("presets", it.presets, omit_if(it.presets.empty()));
  }

  // What is wrong with the presets, if anything: the first fault.
  std::optional<std::string> fault() const;
};

// Other entries that take over when a model fails.
struct ModelChannelRouting {
  // Version 1 is the one that channel_members understands; it throws for others, in the primary as
  // well as in a fallback.
  std::uint32_t version = 1;
  // In the order in which they take over. They must be distinct and can't include the entry
  // itself.
  std::vector<std::string> fallback_model_ids;
  // When set, it has to be the entry's own ID or one of the fallbacks.
  std::optional<std::string> manual_channel;

  static void fields(auto& f, auto& it) {
    f("version", it.version);
    f("fallback_model_ids", it.fallback_model_ids);
    f("manual_channel", it.manual_channel);
  }
};

// Has to stay an aggregate, because entries are built with designated initializers such as {.id =
// ..., .enabled = ..., .capabilities = ...}. Those must follow the order of declaration, so moving
// a field can break code that builds entries.
struct AIModelConfig {
  std::optional<ResponsesRequestSettings> responses;
  std::optional<ResponsesRequestSettings> responses_defaults;
  std::string id;
  std::string name;
  std::string provider;
  std::string model_name;
  std::string base_url;
  std::optional<std::string> request_url;
  std::string api_key;
  // Without it, input_budget and the choice of fallbacks reckon with kUsualContextWindow.
  std::optional<std::uint32_t> context_window;
  // Absent and 0 mean the same to input_budget: it then picks a share of the window for the
  // answer.
  std::optional<std::uint32_t> max_tokens;
  std::optional<std::uint64_t> max_images_per_request;
  std::optional<double> temperature;
  std::optional<double> top_p;
  // An entry that doesn't say so is off.
  bool enabled = false;
  ModelCategory category = ModelCategory::general_chat;
  std::vector<ModelCapability> capabilities;  // none: those of the category
  std::vector<std::string> recommended_for;
  Json metadata;
  std::optional<ReasoningConfig> reasoning;
  std::optional<std::vector<std::string>> supported_reasoning_efforts;
  std::optional<std::string> reasoning_off_strategy;
  bool inline_think_in_text = true;
  std::optional<std::map<std::string, std::string>> custom_headers;
  std::optional<std::string> custom_headers_mode;
  bool skip_ssl_verify = false;
  std::optional<std::string> custom_request_body;
  std::optional<std::string> custom_request_body_mode;
  AuthConfig auth;
  std::optional<ModelChannelRouting> channel_routing;

  static void fields(auto& f, auto& it) {
    f("responses", it.responses);
    f("responses_defaults", it.responses_defaults);
    f("id", it.id);
    f("name", it.name);
    f("provider", it.provider);
    f("model_name", it.model_name);
    f("base_url", it.base_url);
    // With null_when_absent an unset value still appears in the written record, as null.
    f("request_url", it.request_url, null_when_absent);
    f("api_key", it.api_key);
    f("context_window", it.context_window, null_when_absent);
    f("max_tokens", it.max_tokens, null_when_absent);
    f("max_images_per_request", it.max_images_per_request);
    f("temperature", it.temperature, null_when_absent);
    f("top_p", it.top_p, null_when_absent);
    f("enabled", it.enabled);
    f("category", it.category);
    // Written as it stands, so the list stays empty unless complete_capabilities has filled it.
    f("capabilities", it.capabilities);
    f("recommended_for", it.recommended_for);
    f("metadata", it.metadata);
    f("reasoning", it.reasoning);
    f("supported_reasoning_efforts", it.supported_reasoning_efforts);
    f("reasoning_off_strategy", it.reasoning_off_strategy);
    f("inline_think_in_text", it.inline_think_in_text);
    f("custom_headers", it.custom_headers, null_when_absent);
    f("custom_headers_mode", it.custom_headers_mode, null_when_absent);
    f("skip_ssl_verify", it.skip_ssl_verify);
    f("custom_request_body", it.custom_request_body, null_when_absent);
    f("custom_request_body_mode", it.custom_request_body_mode, null_when_absent);
    f("auth", it.auth);
    f("channel_routing", it.channel_routing);
  }

  // By its own list or, without one, by its category.
  bool supports(ModelCapability capability) const;
  // Gives an entry without capabilities those of its category.
  void complete_capabilities();
  // Takes the settings of text generation from an entry that can't generate text,
  // and gives the names of those it had.
  std::vector<std::string> drop_inapplicable_fields();
};

}  // namespace brask
