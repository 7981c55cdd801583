// Commands for how the user arranges workspaces: their order, what is recent, the primary
// assistant, and workspaces on other machines.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

void add_arrangement_commands(Router& router, WorkspaceStore& workspaces, WorkspaceExtState& state,
                              const FileRouting& routing);

}  // namespace brask
