// The commands for the accounts of Antigravity's agent.
#pragma once

#include "base/rpc/router.h"
#include "external_agents/accounts/agy_sign_in.h"
#include "external_agents/accounts/agy_usage.h"
#include "external_agents/external_sessions.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// All have to outlive the router.
struct AgyServices {
  const AgentClients& clients;
  const AgyAccounts& accounts;
  AgySignIn& sign_in;
  AgyUsage& usage;
  ExternalSessions& sessions;
  const WorkspaceStore& workspaces;
};
void add_account_commands(Router& router, const AgyServices& agy);

}  // namespace brask
