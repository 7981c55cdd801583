// ExternalAgentServices: chats with the agents of other programs, and with our own small one.
#pragma once

#include "base/async/task.h"
#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "external_agents/account_commands.h"
#include "external_agents/accounts/agent_logins.h"
#include "external_agents/agents/agent_launcher.h"
#include "external_agents/client_commands.h"
#include "external_agents/session_context.h"
#include "orchestration/tool_server.h"

namespace brask {

struct ExternalAgentServices {
  explicit ExternalAgentServices(Services& services);

  void connect(Router& router, Lifecycle& lifecycle);

  // Where an agent finds the daemon's own tools, if it may have them. Set before the start.
  std::function<std::optional<McpEndpoint>(const AgentLaunch&)> tool_server =
      [](const AgentLaunch&) { return std::nullopt; };
  // What an assistant is told of these tools. Set before the start.
  AssistantDuties duties = [](const AssistantContext&) { return std::nullopt; };

  Services& services;
  AgentClients clients;
  const CorvaleHost corvale;
  const AgyAccounts agy_accounts;
  const AgentLogins logins{clients, agy_accounts};
  AgyUsage agy_usage{agy_accounts};
  AgySignIn agy_sign_in{agy_accounts, agy_usage};
  const AgentLauncher launcher;
  ExternalSessions sessions;
  const AgentModels models;
  RemoteRequirements requirements;
  Task<> caretaker;  // ends agents that nobody speaks with

 private:
  // These two are called before the members above exist, and only name them.
  ExternalParts parts_of_chats();
  AgentSetup setup_of_agents();
  std::vector<acp::McpServer> mcp_servers(const AgentLaunch& launch) const;
  std::shared_ptr<void> close(const std::string& chat);
  void tell_of_tools(const AgentLaunch& launch, const AcpClientConfig& client,
                     Command& command) const;
};

}  // namespace brask
