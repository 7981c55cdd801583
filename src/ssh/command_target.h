// CommandTarget: where shell scripts run: on this machine, on another one through the system's own
// SSH client, or in a container on either. So the user's keys, agents and known hosts count here
// as they do in a terminal.
#pragma once

#include <filesystem>
#include <string>
#include <variant>

#include "base/process/run.h"
#include "ssh/connection_records.h"

namespace brask {

struct CommandTarget {
  struct Ssh {
    std::string host;
    std::uint16_t port = 22;
    std::string username;
    std::string identity_file;
    std::string proxy_jump;
    std::string proxy_command;
    // Where the connections lie that several commands share. Without one each makes its own.
    std::filesystem::path shared;
  };
  struct Container {
    std::string program = "docker";
    std::string name;
    std::string user;
  };
  std::optional<Ssh> ssh;  // otherwise this machine
  std::optional<Container> container;

  // Throws Failure when the configuration names nothing that can be reached.
  static CommandTarget of(const SshConnectionConfig& config, const std::filesystem::path& shared);

  bool is_this_machine() const { return !ssh && !container; }

  Command command(const std::string& script) const;
  // The script to its end, whatever status that has. Throws Failure when it can't be started, takes
  // too long, or writes too much.
  Output run(const std::string& script, const std::string& input = {},
             Duration time = std::chrono::seconds(30)) const;
  // The same; throws Failure with `what` and what the script said when it fails.
  std::string read(const std::string& what, const std::string& script) const;
};

// The arguments of the SSH client up to the host.
std::vector<std::string> ssh_arguments(const CommandTarget::Ssh& ssh);

// A name or address that can't be taken for an option, with or without brackets.
bool is_valid_host(std::string_view host);

}  // namespace brask
