// With these the user sees and manages what is remembered.
#pragma once

#include "base/rpc/router.h"
#include "memory/memory_engine.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

void add_memory_commands(Router& router, MemoryEngine& engine, const WorkspaceStore& workspaces);

}  // namespace brask
