// Finds out which efforts of thinking a model takes, by asking its service.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "models/public_catalog/catalog_service.h"

namespace brask {

struct ModelReasoningProbeResult {
  std::string model_id;
  std::vector<std::string> supported_reasoning_efforts;
  // How the model is made to answer at once: "reasoning_effort_none", "thinking_disabled",
  // "chat_template_kwargs_disable", or "omit" when it does so anyway.
  std::optional<std::string> reasoning_off_strategy;
  std::optional<bool> default_thinking_enabled;
  std::string detected_via;
  std::optional<std::string> error_hint;
  std::optional<std::string> source;

  static void fields(auto& f, auto& it) {
    f("model_id", it.model_id);
    f("supported_reasoning_efforts", it.supported_reasoning_efforts);
    f("reasoning_off_strategy", it.reasoning_off_strategy);
    f("default_thinking_enabled", it.default_thinking_enabled);
    f("detected_via", it.detected_via);
    f("error_hint", it.error_hint);
    f("source", it.source);
  }
};

// `request` names a model, which may be one of the settings, or describes one. What is written
// down about it counts, then what its service lists; else up to ten short requests tell. Throws
// Failure when the request itself is wrong.
ModelReasoningProbeResult probe_reasoning(const Json& request, const Json& settings,
                                          const PublicCatalogService& known);

// The efforts that an error of a service names as the ones it takes. Nothing when it names none.
std::optional<std::vector<std::string>> efforts_in_error(std::string_view body);

}  // namespace brask
