// AgentLogins: with which account of the user's an agent works. Only Antigravity's have accounts
// here, and only on this machine; all others know by themselves whether the user is signed in.
#pragma once

#include <optional>
#include <string>

#include "external_agents/accounts/agy_accounts.h"
#include "external_agents/sessions/agent_host.h"

namespace brask {

// For any thread.
class AgentLogins {
 public:
  // Both have to outlive it.
  AgentLogins(const AgentClients& clients, const AgyAccounts& accounts)
      : clients_(clients), accounts_(accounts) {}

  // The account that the agents of a client work with now. Nothing for those without, and when the
  // accounts can't be read: whoever starts the agent hears of that.
  std::optional<std::string> account(const std::string& client_id) const;
  std::optional<std::string> account(const AgentLaunch& launch) const;
  // Has an agent that is about to start work with that account, and gives its id. Throws AgyFailure
  // when the user is signed out.
  std::optional<std::string> use(const AgentLaunch& launch, const AcpClientConfig& client,
                                 Command& command) const;
  // Whether a conversation of the agent lies with another account than that one.
  bool is_elsewhere(const AgentLaunch& launch, const std::string& conversation,
                    const std::string& account) const;

  // Whether an agent could work on this machine, as far as that's known without starting it.
  bool can_work_here(const std::string& client_id) const;

 private:
  // Nothing unless its agents have accounts here.
  std::optional<AcpClientConfig> client(const std::string& id) const;

  const AgentClients& clients_;
  const AgyAccounts& accounts_;
};

}  // namespace brask
