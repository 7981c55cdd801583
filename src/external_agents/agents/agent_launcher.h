// AgentLauncher: brings the agents of other programs to life, on this machine or another one, and
// our own one in this process.
#pragma once

#include <functional>
#include <string>

#include "external_agents/agents/client_configs.h"
#include "external_agents/corvale/corvale_session.h"
#include "external_agents/sessions/agent_session.h"
#include "ssh/ssh_connections.h"

namespace brask {

// For any thread.
class AgentLauncher {
 public:
  // Changes how an agent on this machine is started, and gives the account that it is to work with,
  // if there is one. What it throws, the start throws.
  using Prepare = std::function<std::optional<std::string>(const AgentLaunch&,
                                                           const AcpClientConfig&, Command&)>;

  // Whether the user lets the agent of a session do no more than read.
  using OnlyReads = std::function<bool(const std::string& session)>;

  // All have to outlive it.
  AgentLauncher(
      const AgentClients& clients, const CorvaleHost& corvale, const SshConnections& ssh,
      Prepare prepare = [](const auto&...) { return std::nullopt; },
      OnlyReads only_reads = [](const std::string&) { return false; })
      : clients_(clients),
        corvale_(corvale),
        ssh_(ssh),
        prepare_(std::move(prepare)),
        only_reads_(std::move(only_reads)) {}

  // Throws AgentFailure when there is no such client, the user has switched it off, or it can't be
  // started.
  AgentTransport start(const AgentLaunch& launch) const;
  // Has a look at an agent that has answered, as an AgentSetup says.
  JsonObject greet(const AgentLaunch& launch, const acp::InitializeResponse& answer) const;

 private:
  AgentTransport start_here(const AgentLaunch& launch, const AcpClientConfig& config) const;
  AgentTransport start_there(const AgentLaunch& launch, const AcpClientConfig& config) const;

  const AgentClients& clients_;
  const CorvaleHost& corvale_;
  const SshConnections& ssh_;
  const Prepare prepare_;
  const OnlyReads only_reads_;
};

}  // namespace brask
