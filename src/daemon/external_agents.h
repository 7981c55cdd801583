// ExternalAgentServices: chats with the agents of other programs, and with our own small one.
#pragma once

#include "base/async/task.h"
#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "external_agents/account_commands.h"
#include "external_agents/agents/agent_launcher.h"
#include "external_agents/client_commands.h"

namespace brask {

struct ExternalAgentServices {
  explicit ExternalAgentServices(Services& services);

  void connect(Router& router, Lifecycle& lifecycle);

  Services& services;
  AgentClients clients;
  const CorvaleHost corvale;
  const AgyAccounts agy_accounts;
  AgySignIn agy_sign_in{agy_accounts};
  AgyUsage agy_usage{agy_accounts};
  const AgentLauncher launcher;
  ExternalSessions sessions;
  const AgentModels models;
  RemoteRequirements requirements;
  Task<> caretaker;  // ends agents that nobody speaks with
};

}  // namespace brask
