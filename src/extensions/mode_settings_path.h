// mode_settings_path: where the settings for a mode stand.
#pragma once

#include <string>

#include "settings/config/agent_identity.h"

namespace brask {

// Any word will do, also one that the mode once had.
inline std::string mode_settings_path(const std::string& mode) {
  return "ai.agent_profiles." + canonical_agent_config_id(mode);
}

}  // namespace brask
