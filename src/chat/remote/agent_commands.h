// The commands that agents run, and have left running: on this machine, and on others that are
// connected now.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "agent/engine_session.h"
#include "agent/workspace/running_commands.h"
#include "ssh/ssh_connections.h"

namespace brask {

struct AgentCommand {
  RunningCommand command;
  std::optional<CommandTarget> machine = {};  // unless it's this one

  // As RunningCommand::end(). Throws Failure when its machine doesn't answer.
  void end(bool only_interrupt) const;
};
// All that run on another machine, but for those of daemons with other data. Throws Failure.
std::vector<AgentCommand> agent_commands_on(const CommandTarget& machine);
// As end_left_running(), on another machine. Throws Failure when that doesn't answer.
void end_left_running_on(const CommandTarget& machine, const std::string& session_id,
                         const std::set<std::string, std::less<>>& turns = {});

class AgentCommands {
 public:
  AgentCommands(const SshConnections& connections, EngineSessions sessions)
      : connections_(connections), sessions_(std::move(sessions)) {}

  // Those of this machine first. Colleagues may work on the others, and the user with another
  // computer: there only those of chats count that are kept here.
  std::vector<AgentCommand> all() const;
  std::optional<AgentCommand> find(std::uint64_t id) const;

 private:
  // Gives what runs on all that are connected until it's enough. A server that hangs holds up none
  // of the others.
  void ask_servers(const std::function<bool(AgentCommand&)>& has_enough) const;

  const SshConnections& connections_;
  const EngineSessions sessions_;
};

}  // namespace brask
