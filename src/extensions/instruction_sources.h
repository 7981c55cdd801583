// The files in which users and projects tell coding agents what to heed, whatever tool they are
// for.
#pragma once

#include "base/rpc/router.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"

namespace brask {

void add_instruction_commands(Router& router, const UserPlaces& places,
                              const ProjectRoots& projects);

}  // namespace brask
