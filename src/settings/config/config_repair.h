// Mending settings that were right once: models that are gone, values out of range.
#pragma once

#include <string_view>
#include <vector>

#include "settings/config/config_diagnostic.h"
#include "settings/config/global_config.h"

namespace brask {

// Whether `id` is that of an enabled model that can do it.
bool is_usable_model(const AIConfig& ai, std::string_view id, ModelCapability capability);
// Whether the reference names a model that can chat: its id, "primary" or "fast".
bool names_chat_model(const AIConfig& ai, std::string_view reference);

// Each mends the settings in place and says what it did.

// Gives every model its capabilities, and takes away what it can't use.
std::vector<ConfigDiagnostic> normalize_models(AIConfig& ai);
// Points references to unusable models at usable ones.
std::vector<ConfigDiagnostic> reconcile_model_references(AIConfig& ai);
// Everything that can be done for settings that were read from a file: also
// replaces values out of range by the defaults, and disables broken models.
std::vector<ConfigDiagnostic> recover_config(GlobalConfig& config);

}  // namespace brask
