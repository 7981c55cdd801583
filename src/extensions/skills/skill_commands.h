// Commands on the user's skills: showing them, switching them on and off, taking them over from
// other tools and removing them.
#pragma once

#include "base/rpc/router.h"
#include "extensions/project_roots.h"
#include "extensions/skills/find_skills.h"
#include "settings/config/config_store.h"

namespace brask {

void add_skill_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                        const ProjectRoots& projects);

}  // namespace brask
