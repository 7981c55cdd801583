// The commands for the agents of other programs: which there are, what they need, and how they are
// set up.
#pragma once

#include "base/rpc/router.h"
#include "external_agents/agent_models.h"
#include "external_agents/agents/remote_requirements.h"
#include "ssh/ssh_connections.h"

namespace brask {

// All have to outlive the router.
struct AgentCatalog {
  AgentClients& clients;
  ExternalSessions& sessions;
  const AgentModels& models;
  RemoteRequirements& requirements;
  const SshConnections& ssh;
};
void add_client_commands(Router& router, const AgentCatalog& agents);

}  // namespace brask
