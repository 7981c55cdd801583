// Commands on hooks: showing them, writing our own, and taking over those of other tools.
#pragma once

#include "base/rpc/router.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"

namespace brask {

void add_hook_commands(Router& router, const UserPlaces& places, const ProjectRoots& projects);

}  // namespace brask
