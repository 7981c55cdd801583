// ConfigDiagnostic: a finding about the settings, and what became of it.
#pragma once

#include <string>

namespace brask {

enum class ConfigSeverity { error, warning };

enum class ConfigResolution { unchanged, repaired, disabled, reset_to_default };

struct ConfigDiagnostic {
  std::string path;  // "ai.models[3].name"
  std::string message;
  std::string code;  // "MODEL_NAME_INVALID"
  ConfigSeverity severity = ConfigSeverity::warning;
  ConfigResolution resolution = ConfigResolution::unchanged;

  bool operator==(const ConfigDiagnostic&) const = default;
};

}  // namespace brask
