// Commands with which sessions get working trees of their own.
#pragma once

#include "base/rpc/router.h"
#include "changes/worktrees/managed_worktrees.h"
#include "sessions/store/session_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// Tells everybody who shows the worktrees of a project that they have changed.
void announce_worktrees(const EventBus& events, const std::string& root);

// All have to outlive the router. `hold` keeps turns out of a session while its worktree goes.
void add_worktree_commands(Router& router, ManagedWorktrees& worktrees, SessionStore& sessions,
                           const FileRouting& routing, SessionHold& hold);

}  // namespace brask
