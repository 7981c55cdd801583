// Commands with which the application checks and runs tools itself, outside of any conversation.
#pragma once

#include "base/rpc/router.h"
#include "settings/activity.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// Both have to outlive the router.
void add_direct_tool_commands(Router& router, const WorkspaceStore& workspaces, Activity& activity);

}  // namespace brask
