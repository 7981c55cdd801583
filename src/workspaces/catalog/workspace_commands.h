// Commands on the catalogue: opening, closing and describing workspaces, and the assistants.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

void add_workspace_commands(Router& router, WorkspaceStore& store);

}  // namespace brask
