// The commands by which the application has files watched.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/watching/file_watch.h"

namespace brask {

void add_watch_commands(Router& router, FileWatch& watch, const WorkspaceStore& workspaces);

}  // namespace brask
