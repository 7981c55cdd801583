// What the application calls a mode of the engine, and where the settings for it stand.
#pragma once

#include <string>

namespace brask {

inline std::string mode_word(const std::string& mode) {
  return mode == "standard" ? "Standard" : mode;
}

// Either word will do.
inline std::string mode_settings_path(const std::string& mode) {
  return "ai.agent_profiles." + mode_word(mode);
}

}  // namespace brask
