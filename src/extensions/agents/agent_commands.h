// Commands on the agents that users describe themselves, and on who works for whom.
#pragma once

#include "base/rpc/router.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"

namespace brask {

// Modes and helpers, in the two families of commands that the application has for them.
void add_agent_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                        const ProjectRoots& projects);

// What modes there are, and how the user has set them up.
void add_mode_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                       const ProjectRoots& projects);

}  // namespace brask
