/*
 * Narrows each question about accounts to the one client that has them and passes it on to the
 * account store. The lookups and can_work_here turn an AgyFailure into "nothing" or "no", while
 * use and is_elsewhere let it through to their caller.
 */
#include "external_agents/accounts/agent_logins.h"

#include "external_agents/agents/agent_requirements.h"

namespace brask {

namespace {

// An agent with a profile of its own has its own login there.
bool has_account(const AgentLaunch& launch) {
  return launch.client_id == kAgyClient && launch.place.connection.empty() &&
         !launch.overrides.profile_dir;
}

}  // namespace

std::optional<AcpClientConfig> AgentLogins::client(const std::string& id) const {
  return id == kAgyClient ? clients_.find(id) : std::nullopt;
}

std::optional<std::string> AgentLogins::account(const std::string& client_id) const {
  const auto client = this->client(client_id);
  if (!client) return std::nullopt;
  try {
    return accounts_.active(accounts_.load(), *client);
  } catch (const AgyFailure&) {
    return std::nullopt;
  }
}

std::optional<std::string> AgentLogins::account(const AgentLaunch& launch) const {
  return has_account(launch) ? account(launch.client_id) : std::nullopt;
}

std::optional<std::string> AgentLogins::use(const AgentLaunch& launch,
                                            const AcpClientConfig& client, Command& command) const {
  return has_account(launch) ? std::optional(accounts_.use(client, command)) : std::nullopt;
}

bool AgentLogins::is_elsewhere(const AgentLaunch& launch, const std::string& conversation,
                               const std::string& account) const {
  const auto client = this->client(launch.client_id);
  return client && accounts_.is_elsewhere(*client, conversation, account);
}

bool AgentLogins::can_work_here(const std::string& client_id) const {
  if (!can_start_here(clients_, client_id)) return false;
  const auto client = this->client(client_id);
  // Other clients need no account here, so being able to start is enough for them.
  if (!client) return true;
  try {
    const AccountRegistry registry = accounts_.load();
    const auto account = accounts_.active(registry, *client);
    const SavedAccount* const saved = account ? registry.find(*account) : nullptr;
    // Only a missing credential rules the agent out; an unknown one passes. With "adc" active,
    // find gives null and the machine's credential decides: if its variable holds a relative path
    // such as "key.json", the presence is unknown and the answer is true, though use would still
    // refuse to start.
    return account && (saved ? AgyAccounts::credential(*saved)
                             : AgyAccounts::machine_credential(*client)) != Presence::missing;
  } catch (const AgyFailure&) {
    return false;
  }
}

}  // namespace brask
