// skills_extension: tells an agent which skills it has, and gives it the one that it needs.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "extensions/skills/find_skills.h"
#include "settings/config/config_store.h"

namespace brask {

// For one session. The agent has the skills that the user hasn't switched off for its mode, as they
// are when a turn begins. Both have to outlive it.
std::shared_ptr<KernelExtension> skills_extension(ConfigStore& settings, const UserPlaces& places);

}  // namespace brask
