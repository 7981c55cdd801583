// What the application calls a mode of the engine, and where the settings for it stand.
#pragma once

#include <string>

namespace brask {

inline std::string mode_word(const std::string& mode) {
  return mode == "standard" ? "Standard" : mode;
}

inline std::string mode_settings_path(const std::string& word) {
  return "ai.agent_profiles." + word;
}

}  // namespace brask
