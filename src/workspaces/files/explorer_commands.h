// Further commands of the explorer: pages and lists of files, archives, statistics, LaTeX, and
// hashes for the editor.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

void add_explorer_commands(Router& router, const FileRouting& routing,
                           const WorkspaceStore& workspaces);

}  // namespace brask
