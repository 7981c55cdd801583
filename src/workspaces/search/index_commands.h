// The commands that show and build the index of a workspace.
#pragma once

#include "base/rpc/router.h"
#include "settings/config/config_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

void add_index_commands(Router& router, const ConfigStore& settings, const FileRouting& routing);

}  // namespace brask
