/*
 * Finds faults in the settings and describes them, without changing anything. check_model goes
 * through its rules in a fixed order and returns at the first that is broken, so a model with
 * several faults shows one at a time. unmendable_fault looks at the image services in the same way
 * and gives plain text in place of a diagnostic.
 */
#include "settings/config/config_checks.h"

#include <algorithm>

#include "base/text/trim.h"

namespace brask {

namespace {

using enum ModelCapability;

std::string quoted(const std::string& text) { return "'" + text + "'"; }

// Whether a request body of the user's own would replace the conversation.
bool overrides_conversation(const AIModelConfig& model) {
  if (!model.custom_request_body) return false;
  try {
    const Json body = parse_json(*model.custom_request_body);
    return body.find("messages") || body.find("input") || body.find("contents");
  } catch (const JsonError&) {
    return false;  // it is no JSON, and so replaces nothing
  }
}

// Both values have to come from the same settings object. check_model asks once for the model's
// own settings and once for its defaults, and doesn't combine them.
bool is_incremental_without_socket(const std::optional<ResponsesRequestSettings>& settings) {
  return settings && settings->transport == ResponsesTransport::http &&
         settings->context == ResponsesContextMode::incremental;
}

}  // namespace

std::optional<ConfigDiagnostic> check_model(const AIModelConfig& model, std::size_t place) {
  const std::string index = std::to_string(place);
  // Builds the diagnostic from the short parts. For place 2, field "name" and code "NAME" the path
  // is "ai.models[2].name" and the code "MODEL_NAME_INVALID".
  const auto fault = [&](const std::string& field, const std::string& code,
                         const std::string& message) {
    return ConfigDiagnostic{.path = "ai.models[" + index + "]." + field,
                            .message = message,
                            .code = "MODEL_" + code + "_INVALID",
                            .severity = ConfigSeverity::error};
  };
  const std::string who = "Model " + quoted(model.name) + " ";
  const std::string at = " at index " + index;

  if (!model.supports(text_chat)) {
    // Works on a copy, since dropping the fields changes the model. The names of what was dropped
    // are the finding, and the first of them is reported.
    const auto unwanted = AIModelConfig(model).drop_inapplicable_fields();
    if (!unwanted.empty()) {
      std::string code = unwanted.front();
      // Makes ASCII capitals by hand: 'm' is 109 and becomes 77, 'M', while an underscore stays.
      // So "max_tokens" gives "MODEL_MAX_TOKENS_INVALID".
      for (char& c : code) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
      return fault(unwanted.front(), code,
                   who + "has text-generation-only field " + unwanted.front() + at);
    }
  }
  // Stands after the check for unwanted fields, which thus applies to models that are switched off
  // too. The rules below are for enabled ones only.
  if (!model.enabled) return std::nullopt;
  if (is_incremental_without_socket(model.responses) ||
      is_incremental_without_socket(model.responses_defaults)) {
    return fault("responses", "RESPONSES",
                 who + "incremental context requires WebSocket transport");
  }
  // An empty optional doesn't equal 0, so a model without a limit passes.
  if (model.max_images_per_request == 0u) {
    return fault("max_images_per_request", "MAX_IMAGES",
                 who + "max_images_per_request must be greater than 0" + at);
  }
  if (model.max_images_per_request && overrides_conversation(model)) {
    return fault("max_images_per_request", "MAX_IMAGES",
                 who +
                     "custom_request_body cannot override messages, input, or contents when "
                     "max_images_per_request is configured" +
                     at);
  }
  if (is_blank(model.name)) return fault("name", "NAME", "Model name is required" + at);
  if (is_blank(model.provider))
    return fault("provider", "PROVIDER", "Model provider is required" + at);
  constexpr std::uint32_t kSmallestWindow = 32'000;
  if (model.supports(text_chat)) {
    // Only a window that is given is judged: 31,999 is refused, 32,000 and a missing one pass.
    if (model.context_window && *model.context_window < kSmallestWindow) {
      return fault("context_window", "CONTEXT_WINDOW",
                   who + "context_window must be at least " + std::to_string(kSmallestWindow) + at);
    }
    if (model.max_tokens == 0u) {
      return fault("max_tokens", "MAX_TOKENS", who + "max_tokens must be greater than 0" + at);
    }
  }
  if (const auto wrong = model.reasoning ? model.reasoning->fault() : std::nullopt) {
    return fault("reasoning", "REASONING",
                 who + "reasoning config is invalid" + at + ": " + *wrong);
  }
  return std::nullopt;
}

std::optional<std::string> unmendable_fault(const GlobalConfig& config) {
  const auto& services = config.media.image_services;
  const auto nameless =
      std::ranges::find_if(services, [](const auto& service) { return is_blank(service.id); });
  // Only the first service with a blank id is named, by its index counted from 0.
  if (nameless == services.end()) return std::nullopt;
  return "media: media.image_services[" + std::to_string(nameless - services.begin()) +
         "]: service id is required";
}

}  // namespace brask
