// The agent that a user has chosen for a workspace, in place of our own.
#pragma once

#include <optional>
#include <string>

#include "base/rpc/router.h"
#include "external_agents/external_sessions.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

struct WorkspaceAgent {
  std::optional<std::string> client_id;  // answers in all new chats; only assistants have one
  AcpSessionLaunchOverrides wishes;      // for any agent that works there
};
WorkspaceAgent workspace_agent(const WorkspaceStore& workspaces, const SessionScope& scope);

// Has "create_session" make chats with agents of other programs, too: where the caller names one,
// or the workspace has one.
void let_agents_take_new_sessions(Router& router, ExternalSessions& sessions,
                                  const WorkspaceStore& workspaces);

}  // namespace brask
