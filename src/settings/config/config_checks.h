// What the settings must be like. A new rule goes either into config_repair, when the daemon can
// mend what breaks it, or in here.
#pragma once

#include <optional>
#include <string>

#include "settings/config/config_diagnostic.h"
#include "settings/config/global_config.h"

namespace brask {

// The first thing wrong with one entry of "ai.models", which is switched off for it; `place` is its
// index there.
std::optional<ConfigDiagnostic> check_model(const AIModelConfig& model, std::size_t place);

// What is still wrong when all has been mended that can be.
std::optional<std::string> unmendable_fault(const GlobalConfig& config);

}  // namespace brask
