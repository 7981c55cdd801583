// What the application calls a mode of the engine, and where the settings for it stand.
#pragma once

#include <string>

#include "settings/config/agent_identity.h"

namespace brask {

inline std::string mode_word(const std::string& mode) {
  return mode == "standard" ? "Standard" : mode;
}

// Any word will do, also one that the mode once had.
inline std::string mode_settings_path(const std::string& mode) {
  return "ai.agent_profiles." + canonical_agent_config_id(mode);
}

}  // namespace brask
