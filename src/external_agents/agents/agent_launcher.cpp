#include "external_agents/agents/agent_launcher.h"

#include "base/crypto/random.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "external_agents/agents/agent_requirements.h"
#include "external_agents/agents/antigravity.h"
#include "external_agents/agents/harness_profile.h"
#include "external_agents/client/agent_failure.h"
#include "external_agents/corvale/corvale_server.h"

namespace brask {

namespace {

// Settings of its own that a chat may have.
void use_profile(const AgentLaunch& launch, AcpClientConfig& config) {
  const std::string profile(trim(launch.overrides.profile_dir.value_or("")));
  if (profile.empty()) return;
  if (is_antigravity(launch.client_id, config.command)) {
    config.gemini_dir = profile;
  } else {
    config.env["BRASK_HARNESS_PROFILE_DIR"] = profile;
  }
}

AgentTransport start_program(Command command, const std::string& complaint) {
  command.pipe_input = command.pipe_output = command.pipe_errors = true;
  command.never_outlives_us = true;
  try {
    Child child(command);
    Descriptor input = std::move(child.output);
    Descriptor output = std::move(child.input);
    return {std::move(input), std::move(output), std::move(child), {}};
  } catch (const std::system_error& error) {
    throw AgentFailure(AgentFault::service, fill_in("{}: {}", complaint, os_error(error.code())));
  }
}

// All are told with each session where to work. "agy" looks for skills where it begins; what else
// may start Antigravity's agent, such as "npx", would look there for programs.
std::string start_directory(const AgentLaunch& launch, const AcpClientConfig& config) {
  const std::string& project = launch.place.root.text;
  return is_antigravity("", config.command) && !project.empty() ? project : kNobodysDirectory;
}

// Of what has this $mark in its environment, only the agent itself was started by somebody without
// it. Another such process in the same session has lost who has started it, as servers do.
constexpr const char* kFindLeftRunning = R"sh(
marked=' ' begun=' '
for it in $(grep -lsxzF "$mark" /proc/[0-9]*/environ); do
  it=${it#/proc/}
  marked="$marked${it%/environ} "
done
for it in $marked; do
  stat=$(cat "/proc/$it/stat" 2>/dev/null) || continue
  set -- ${stat##*) }
  case $1$marked in Z*|*" $2 "*) continue ;; esac
  case $begun in *" $4 "*) echo left; break ;; esac
  begun="$begun$4 "
done
:)sh";

bool has_left_running(const CommandTarget& machine, const std::string& mark) {
  try {
    return !machine.read("Can't tell what runs", "mark=" + mark + kFindLeftRunning).empty();
  } catch (const Failure&) {
    return true;  // the agent stays where nobody can tell
  }
}

std::vector<std::string> arguments_of(const std::string& client_id, const AcpClientConfig& config) {
  return is_antigravity(client_id, config.command) ? antigravity_arguments(config) : config.args;
}

}  // namespace

AgentTransport AgentLauncher::start(const AgentLaunch& launch) const {
  const std::string& id = launch.client_id;
  auto config = clients_.find(id);
  if (!config) throw AgentFailure(AgentFault::not_found, "ACP client not found: " + id);
  config->command = trim(config->command);
  if (config->command.empty()) {
    throw AgentFailure(AgentFault::configuration, "ACP client command is empty: " + id);
  }
  if (!config->enabled) {
    throw AgentFailure(AgentFault::configuration, "ACP client is disabled: " + id);
  }
  use_profile(launch, *config);
  const bool is_here = launch.place.connection.empty();
  if (is_here && id == "corvale") {
    return corvale_in_process(
        corvale_, [only_reads = only_reads_, chat = launch.session_id] { return only_reads(chat); },
        launch.session_id);
  }
  AgentTransport agent = is_here ? start_here(launch, *config) : start_there(launch, *config);
  agent.is_antigravity = is_antigravity(id, config->command);
  return agent;
}

JsonObject AgentLauncher::greet(const AgentLaunch& launch,
                                const acp::InitializeResponse& answer) const {
  auto config = clients_.find(launch.client_id);
  if (!config || !is_antigravity(launch.client_id, config->command)) return {};
  use_profile(launch, *config);
  const std::string& there = launch.place.connection;
  return greet_antigravity(answer, *config, there.empty() ? CommandTarget() : ssh_.target(there),
                           launch.place.root.text);
}

AgentTransport AgentLauncher::start_here(const AgentLaunch& launch,
                                         const AcpClientConfig& config) const {
  const std::string& id = launch.client_id;
  if (const KnownAgent* known = find_known_agent(id); known && !known->profile.empty()) {
    install_harness_profile(known->profile);
  }
  Command command = agent_program(config.command, arguments_of(id, config), config.env);
  command.directory = start_directory(launch, config);
  if (is_antigravity(id, config.command)) drop_google_keys(command);
  auto account = prepare_(launch, config, command);
  AgentTransport agent =
      start_program(std::move(command), fill_in("Failed to spawn ACP client '{}'", id));
  agent.account = std::move(account);
  return agent;
}

AgentTransport AgentLauncher::start_there(const AgentLaunch& launch,
                                          const AcpClientConfig& config) const {
  const std::string& id = launch.client_id;
  if (is_blank(launch.place.root.text)) {
    throw AgentFailure(AgentFault::validation,
                       "Workspace path is required for remote ACP sessions");
  }
  const std::string complaint = fill_in("Failed to start remote ACP client '{}'", id);
  try {
    const CommandTarget machine = ssh_.target(launch.place.connection);
    if (const KnownAgent* known = find_known_agent(id); known && !known->profile.empty()) {
      install_harness_profile(known->profile, machine, config);
    }
    const std::string mark = "BRASK_AGENT=" + new_hex_id();
    std::string line = remote_environment(config.env, is_antigravity(id, config.command)) +
                       "export " + mark + "\ncd -- " +
                       shell_quote(start_directory(launch, config)) + " || exit\nexec " +
                       shell_quote(config.command);
    for (const std::string& it : arguments_of(id, config)) line += " " + shell_quote(it);
    AgentTransport agent =
        start_program(machine.program(in_user_shell(line), kNobodysDirectory), complaint);
    if (machine.ssh) agent.status_when_lost = kLostConnection;
    agent.has_left_running = [machine, mark] { return has_left_running(machine, mark); };
    return agent;
  } catch (const AgentFailure&) {
    throw;
  } catch (const Failure& failure) {
    throw AgentFailure(AgentFault::service, fill_in("{}: {}", complaint, failure.what()));
  }
}

}  // namespace brask
