// What the agents of other programs need to run, what of it is there, and how the rest gets there.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/process/command.h"
#include "external_agents/agents/antigravity.h"
#include "external_agents/agents/client_configs.h"
#include "ssh/command_target.h"

namespace brask {

struct AcpRequirementProbeItem {
  std::string name;
  bool installed = false;
  std::optional<std::string> version = {};
  std::optional<std::string> path = {};
  std::optional<std::string> error = {};

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("installed", it.installed, required);
    f("version", it.version, null_when_absent);
    f("path", it.path, null_when_absent);
    f("error", it.error, null_when_absent);
  }
};

struct AcpClientRequirementProbe {
  std::string id;
  AcpRequirementProbeItem tool;
  std::optional<AcpRequirementProbeItem> adapter = {};
  bool runnable = false;
  std::vector<std::string> notes = {};
  std::optional<Json> antigravity = {};  // what it can do, as antigravity_capabilities() says

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("tool", it.tool, required);
    f("adapter", it.adapter, null_when_absent);
    f("runnable", it.runnable, required);
    f("notes", it.notes);
    f("antigravityCapabilities", it.antigravity);
  }
};

// Looks for all agents, side by side: on this machine, unless another one is named. Those that
// aren't in the settings count too.
std::vector<AcpClientRequirementProbe> probe_agents(
    const AcpClientConfigs& configured, const std::optional<CommandTarget>& machine = {});

// Whether an agent is switched on, and its program on this machine. Never fails.
bool can_start_here(const AgentClients& clients, const std::string& id);

// Installs an agent's program: on this machine, unless another one is named. Takes minutes, like
// the download of a program that speaks for an agent. Both throw AgentFailure.
void install_agent(const std::string& client_id, const AcpClientConfigs& configured,
                   const std::optional<CommandTarget>& machine);
void download_adapter(const std::string& client_id, const AcpClientConfigs& configured);

// Where an agent's program begins. "npx" obeys the ".npmrc" of the directory that it's in, so a
// project could name the place that an agent comes from.
inline constexpr const char* kNobodysDirectory = "/";

// A program of an agent on this machine, found where users install such things. `environment` is
// what the user has set for the agent.
Command agent_program(const std::string& program, std::vector<std::string> arguments,
                      const std::map<std::string, std::string>& environment = {});
// The program's file; nothing when there is none.
std::optional<std::string> find_agent_program(const Command& command);

// The first line that isn't blank, such as a version.
std::optional<std::string> first_line(const std::string& text);

// The line that runs a command on another machine in the shell that its user is used to.
std::string in_user_shell(const std::string& command);
// The lines that set the variables, as far as a shell can.
std::string shell_exports(const std::map<std::string, std::string>& environment);
// The lines that make an agent's environment on another machine.
std::string remote_environment(std::map<std::string, std::string> environment, bool is_antigravity);

}  // namespace brask
