// Commands on marketplaces for skills: looking around, and installing from there.
#pragma once

#include "base/process/managed_runtimes.h"
#include "base/rpc/router.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"

namespace brask {

void add_skill_market_commands(Router& router, const ConfigStore& settings,
                               const UserPlaces& places, const ProjectRoots& projects,
                               const ManagedRuntimes& runtimes);

}  // namespace brask
