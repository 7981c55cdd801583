// How agents of other programs come to work in a workspace.
#pragma once

#include "base/rpc/router.h"
#include "external_agents/external_sessions.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// What the user wishes of any agent that works there.
AcpSessionLaunchOverrides workspace_wishes(const WorkspaceStore& workspaces,
                                           const SessionScope& scope);

// Has "create_session" make chats with agents of other programs, too: where the caller names one,
// or the workspace has one.
void let_agents_take_new_sessions(Router& router, ExternalSessions& sessions,
                                  const WorkspaceStore& workspaces);

}  // namespace brask
