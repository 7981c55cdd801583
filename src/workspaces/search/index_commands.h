// The commands that show and build the index of a workspace.
#pragma once

#include "base/rpc/router.h"
#include "settings/config/config_store.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/search/workspace_index.h"

namespace brask {

void add_index_commands(Router& router, const ConfigStore& settings, const FileRouting& routing,
                        OpenedIndexes& indexes);

// The index of a workspace goes when the user has taken it out of all his lists. To be called when
// the commands for that are there.
void remove_indexes_with_workspaces(Router& router, const WorkspaceStore& workspaces);

}  // namespace brask
