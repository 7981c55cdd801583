#pragma once

#include "base/rpc/router.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// Both stores have to outlive the router.
void add_checkpoint_commands(Router& router, CheckpointStore& checkpoints,
                             const WorkspaceStore& workspaces);

}  // namespace brask
