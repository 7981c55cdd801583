// Which presets of thinking a configured model offers, from all that is known: the public
// catalogue, its vendor's ways, its name, and what the user has written down for it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "models/public_catalog/public_catalog.h"
#include "models/reasoning/reasoning_presets.h"
#include "settings/config/model_config.h"

namespace brask {

enum class ReasoningCapabilityStatus { unsupported, known, unknown };
constexpr auto words(ReasoningCapabilityStatus) {
  return std::array{"unsupported", "known", "unknown"};
}

struct ReasoningCatalogProjection {
  ReasoningCapabilityStatus status{};
  std::optional<std::string> default_preset;
  ReasoningPresets presets;
  ReasoningPresets unavailable_presets;  // the model has them, but can't be told so there

  static void fields(auto& f, auto& it) {
    f("status", it.status);
    f("default_preset", it.default_preset);
    f("presets", it.presets, omit_if(it.presets.empty()));
    f("unavailable_presets", it.unavailable_presets, omit_if(it.unavailable_presets.empty()));
  }

  // Null when it isn't offered.
  const ReasoningPresetDescriptor* find(std::string_view id) const;
  // The id that is meant; people may write the usual ones in any case. Nothing when the model
  // has no such preset.
  std::optional<std::string> canonical(std::string_view id) const;
};

ReasoningCatalogProjection project_reasoning(const AIModelConfig& model,
                                             const PublicCatalog& catalog);

// Trimmed and in lower case, each once, the usual ones first and in their order.
std::vector<std::string> normalize_reasoning_efforts(const std::vector<std::string>& efforts);

// A model that is only loosely described: by an entry of the settings, or by the application.
// What isn't about its thinking stays empty.
AIModelConfig described_model(const Json& description, std::string_view provider,
                              std::string_view model_name, std::string_view base_url);

// Where its requests go, and in which format.
ReasoningTarget reasoning_target(const AIModelConfig& model);

}  // namespace brask
