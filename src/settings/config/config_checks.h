// What the settings must be like, section by section.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "settings/config/config_diagnostic.h"
#include "settings/config/global_config.h"

namespace brask {

// The first thing wrong with one entry of "ai.models"; `place` is its index there.
std::optional<ConfigDiagnostic> check_model(const AIModelConfig& model, std::size_t place);

// Everything that is wrong, errors and warnings.
std::vector<ConfigDiagnostic> check_config(const GlobalConfig& config);

// The errors as one sentence behind `text`; nothing when there are none.
std::optional<std::string> errors_in(const std::vector<ConfigDiagnostic>& findings,
                                     const std::string& text);

}  // namespace brask
