#include "external_agents/agents/agent_requirements.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <set>

#include "base/async/parallel.h"
#include "base/json/json_or_null.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/or_os_error.h"
#include "base/text/shell_quote.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "external_agents/agents/harness_profile.h"
#include "external_agents/client/agent_failure.h"

namespace brask {

template struct RecordCode<AcpClientRequirementProbe>;

namespace {

using namespace std::chrono_literals;

constexpr auto kForInstallation = 600s;
constexpr auto kForDownload = 120s;
constexpr std::size_t kLongestSummary = 240;
constexpr const char* kNoNpx = "npx is not available on remote PATH";
constexpr const char* kTimedOut = "Timed out while checking command";

using Machine = std::optional<CommandTarget>;  // nothing for this one

// How long a program may take to tell something.
std::chrono::seconds patience(const Machine& machine) { return machine ? 30s : 3s; }

// What an agent needs, as far as anybody knows it.
struct Needs : KnownAgent {
  AcpClientConfig settings;

  Needs(const std::string& id, const AcpClientConfigs& configured) {
    const KnownAgent* known = find_known_agent(id);
    if (known) static_cast<KnownAgent&>(*this) = *known;
    if (!known) command = id;
    const auto found = configured.find(id);
    settings = found == configured.end() ? config() : found->second;
    // The command of others only starts the adapter, which needs the agent itself as well.
    if (adapter.empty()) tool = settings.command;
  }
};

std::string summary(const Output& output) {
  for (const std::string* text : {&output.errors, &output.text}) {
    const std::string words = to_utf8(*text);
    if (!is_blank(words)) return shortened(trim(words), kLongestSummary, "...");
  }
  return "Command exited unsuccessfully";
}

// Runs a program with these arguments. Throws Failure when that can't be.
Output run_program(const Machine& machine, const std::string& program,
                   const std::vector<std::string>& arguments, const AcpClientConfig& config,
                   Duration limit) {
  const bool is_agy = is_antigravity("", program);
  if (machine) {
    std::string line = remote_environment(config.env, is_agy) + shell_quote(program);
    for (const std::string& argument : arguments) line += " " + shell_quote(argument);
    return machine->run(in_user_shell(line), "", limit);
  }
  Command command = agent_program(program, arguments, config.env);
  if (is_agy) drop_google_keys(command);
  return or_os_error("", [&] { return run(std::move(command), {.time = limit}); });
}

Output require_success(Output output) {
  if (!output.status.success()) throw Failure(summary(output));
  return output;
}

// Why `work` has failed, if it has.
std::optional<std::string> fault_of(const std::string& when_late, const auto& work) {
  try {
    work();
    return std::nullopt;
  } catch (const TimedOut&) {
    return when_late;
  } catch (const Failure& failure) {
    return failure.what();
  }
}

// The file of a program, or nothing. Throws Failure when nobody can tell.
std::optional<std::string> file_of(const Machine& machine, const std::string& program,
                                   const AcpClientConfig& config) {
  if (!machine) return find_agent_program(agent_program(program, {}, config.env));
  const std::string line = shell_exports(config.env) + "command -v " + shell_quote(program);
  const Output output = machine->run(in_user_shell(line), "", patience(machine));
  if (output.status.success()) return first_line(output.text);
  if (is_blank(output.errors) && is_blank(output.text)) return std::nullopt;  // simply not there
  throw Failure(summary(output));
}

AcpRequirementProbeItem probe_tool(const Needs& needs, const Machine& machine) {
  AcpRequirementProbeItem item{.name = needs.tool};
  const std::string late =
      fill_in("Timed out after {}s while checking {}", patience(machine).count(), item.name);
  item.error = fault_of(late, [&] {
    item.path = file_of(machine, needs.tool, needs.settings);
    item.installed = item.path.has_value();
    if (!item.installed) return;
    const Output output = require_success(
        run_program(machine, needs.tool, {"--version"}, needs.settings, patience(machine)));
    item.version = first_line(output.text);
    if (!item.version) item.version = first_line(output.errors);
  });
  return item;
}

// npx fetches an adapter when it's first needed. Without npx it has to be there.
AcpRequirementProbeItem probe_adapter_here(const Needs& needs) {
  AcpRequirementProbeItem item{.name = needs.adapter};
  if (find_agent_program(agent_program("npx", {}))) {
    item.installed = true;
    item.path = "npx auto-install";
    return item;
  }
  if (!find_agent_program(agent_program("npm", {}))) {
    item.error = "npm and npx are not available on PATH";
    return item;
  }
  const auto ask_npm = [&](const std::vector<std::string>& arguments) {
    std::optional<Output> output;
    item.error = fault_of(kTimedOut, [&] {
      output = require_success(run_program({}, "npm", arguments, {}, patience({})));
    });
    return output;
  };
  if (const auto listed = ask_npm({"ls", "-g", "--json", "--depth=0", needs.adapter})) {
    const Json list = json_or_null(listed->text);
    if (const auto version = list["dependencies"][needs.adapter]["version"].text()) {
      return {needs.adapter, true, std::string(*version), "npm global"};
    }
  }
  if (ask_npm({"exec", "--offline", "--yes", "--package=" + needs.adapter, "--", needs.adapter_tool,
               "--help"})) {
    return {needs.adapter, true, std::nullopt, "npm offline cache"};
  }
  return item;
}

AcpRequirementProbeItem probe_adapter_there(const Needs& needs, const Machine& machine) {
  AcpRequirementProbeItem item{.name = needs.adapter};
  item.error = fault_of("The other machine took too long", [&] {
    item.path = file_of(machine, "npx", needs.settings);
    item.installed = item.path.has_value();
    if (!item.installed) throw Failure(kNoNpx);
  });
  return item;
}

AcpClientRequirementProbe probe_agent(const std::string& id, const AcpClientConfigs& configured,
                                      const Machine& machine) {
  const Needs needs(id, configured);
  AcpClientRequirementProbe probe{.id = id, .tool = probe_tool(needs, machine)};
  probe.runnable = probe.tool.installed;
  if (!probe.runnable) {
    probe.notes.push_back(
        fill_in("{} is not available on {}PATH", needs.tool, machine ? "remote " : ""));
  }
  if (!needs.adapter.empty()) {
    probe.adapter = machine ? probe_adapter_there(needs, machine) : probe_adapter_here(needs);
    if (!probe.adapter->installed) {
      probe.runnable = false;
      probe.notes.push_back(
          machine ? kNoNpx
                  : fill_in("{} is not installed in npm global or offline cache", needs.adapter));
    }
  }
  if (!needs.profile.empty() && probe.runnable) {
    try {
      require_harness_profile(needs.profile);
    } catch (const AgentFailure& failure) {
      probe.runnable = false;
      probe.notes.push_back(failure.message);
    }
  }
  if (!probe.runnable || !is_antigravity(id, needs.settings.command)) return probe;
  try {
    if (!probe.tool.version) {
      throw Failure(
          "Could not verify Antigravity's version; run `agy --version` and install agy 1.5.5 or "
          "newer.");
    }
    probe.antigravity = antigravity_capabilities(*probe.tool.version);
  } catch (const Failure& failure) {
    probe.runnable = false;
    probe.notes.emplace_back(failure.what());
  }
  return probe;
}

AcpClientRequirementProbe built_in_probe() {
  return {.id = "corvale",
          .tool = {.name = "brask-corvale",
                   .installed = true,
                   .version = "1.2.0",
                   .path = "built in (runs inside the daemon)"},
          .runnable = true};
}

// Without a network npm would wait for more than a minute before it says so, and whoever closes the
// application would wait with it.
std::map<std::string, std::string> impatient() {
  std::map<std::string, std::string> environment;
  for (const auto& [name, value] : {std::pair("npm_config_fetch_retry_mintimeout", "1000"),
                                    std::pair("npm_config_fetch_retry_maxtimeout", "5000")}) {
    if (!std::getenv(name)) environment[name] = value;
  }
  return environment;
}

void run_npm(const std::vector<std::string>& arguments, const Machine& machine, Duration limit,
             const std::function<std::string(const std::string&)>& complaint) {
  const auto why = fault_of(machine ? "command timed out" : kTimedOut, [&] {
    AcpClientConfig config;
    if (!machine) config.env = impatient();
    require_success(run_program(machine, "npm", arguments, config, limit));
  });
  if (why) throw AgentFailure(AgentFault::service, complaint(*why));
}

bool is_of_machine(const std::filesystem::path& directory) {
  constexpr std::array kAll{"/usr/local/sbin", "/usr/local/bin", "/usr/sbin",
                            "/usr/bin",        "/sbin",          "/bin"};
  return std::ranges::find(kAll, directory) != kAll.end();
}

// With the directories that installers of agents use, and not every login shell knows. What the
// user has installed for himself comes before what the machine has, as it does in his terminals,
// and behind all that he has put in front of that, such as a version of node's.
std::string search_path_of_agents() {
  Directories all = split_search_path(own_search_path());
  if (const char* home = std::getenv("HOME"); home && *home) {
    const std::filesystem::path own = home;
    Directories users =
        existing_once({own / ".local/bin", own / ".cargo/bin", own / ".npm-global/bin"});
    std::erase_if(users, [&](const auto& it) { return std::ranges::find(all, it) != all.end(); });
    all.insert(std::ranges::find_if(all, is_of_machine), users.begin(), users.end());
  }
  add_new(all, tool_directories());
  return join_search_path(all);
}

void require_npm() {
  if (find_agent_program(agent_program("npm", {}))) return;
  throw AgentFailure(AgentFault::service, "npm is not available on PATH");
}

}  // namespace

std::optional<std::string> first_line(const std::string& text) {
  const std::string words = to_utf8(text);
  for (const std::string_view line : split_lines(words)) {
    if (!is_blank(line)) return std::string(trim(line));
  }
  return std::nullopt;
}

Command agent_program(const std::string& program, std::vector<std::string> arguments,
                      const std::map<std::string, std::string>& environment) {
  const std::string usual = search_path_of_agents();
  Command command{.program = program,
                  .arguments = std::move(arguments),
                  .directory = kNobodysDirectory,
                  .environment = {{"PATH", usual}}};
  for (const auto& [name, value] : environment) {
    const bool is_path = equal_ignoring_case(name, "PATH");
    command.environment[is_path ? "PATH" : name] = is_path && !value.empty() ? value + ":" + usual
                                                   : is_path                 ? usual
                                                                             : value;
  }
  return command;
}

std::optional<std::string> find_agent_program(const Command& command) {
  const auto found =
      find_program(command.program, split_search_path(command.environment.at("PATH")));
  return found ? std::optional(to_utf8(found->native())) : std::nullopt;
}

std::string in_user_shell(const std::string& command) {
  // Where users have programs that a shell without a terminal doesn't know.
  constexpr std::string_view kPrelude = R"(__marivex_home="${HOME:-}"
if [ -n "$__marivex_home" ]; then
  if [ -s "$__marivex_home/.nvm/nvm.sh" ]; then . "$__marivex_home/.nvm/nvm.sh" >/dev/null 2>&1; fi
  for __marivex_dir in .local/bin .cargo/bin .npm-global/bin; do
    if [ -d "$__marivex_home/$__marivex_dir" ]; then PATH="$__marivex_home/$__marivex_dir:$PATH"; fi
  done
fi
export PATH)";
  // Not in the arguments, which anybody on that machine may read.
  return "__marivex_line=" +
         shell_quote(std::string(kPrelude) + std::string(kKeepWholePlaces) + command) +
         R"( bash -lc 'eval "unset __marivex_line; $__marivex_line"')";
}

std::string shell_exports(const std::map<std::string, std::string>& environment) {
  const auto is_name = [](const std::string& name) {
    return !name.empty() && !is_digit(name[0]) && is_plain_word(name, "_");
  };
  std::string all;
  for (const auto& [name, value] : environment) {
    if (is_name(name)) all += "export " + name + "=" + shell_quote(value) + "\n";
  }
  return all;
}

std::string remote_environment(std::map<std::string, std::string> environment,
                               bool is_antigravity) {
  if (!is_antigravity) return shell_exports(environment);
  std::erase_if(environment, [](const auto& it) { return is_google_key(it.first); });
  std::string unset = "unset -v";
  for (const std::string_view key : kGoogleKeys) unset.append(" ").append(key);
  return unset + "\n" + shell_exports(environment);
}

std::vector<AcpClientRequirementProbe> probe_agents(const AcpClientConfigs& configured,
                                                    const std::optional<CommandTarget>& machine) {
  constexpr std::size_t kAtOnce = 8;
  std::set<std::string> ids;
  for (const auto& [id, config] : configured) ids.insert(id);
  for (const KnownAgent& it : known_agents()) ids.emplace(it.id);
  std::vector<AcpClientRequirementProbe> probes;
  for (const std::string& id : ids) probes.push_back({.id = id});
  each_in_parallel(kAtOnce, probes, [&](AcpClientRequirementProbe& it) {
    const bool is_built_in = !machine && it.id == "corvale";
    it = is_built_in ? built_in_probe() : probe_agent(it.id, configured, machine);
  });
  return probes;
}

void install_agent(const std::string& client_id, const AcpClientConfigs& configured,
                   const std::optional<CommandTarget>& machine) {
  const Needs needs(client_id, configured);
  if (needs.package.empty()) {
    throw AgentFailure(AgentFault::configuration,
                       fill_in("ACP client '{}' does not have a known CLI installer", client_id));
  }
  if (!machine) require_npm();
  run_npm({"install", "-g", needs.package}, machine, kForInstallation, [&](const std::string& why) {
    return fill_in("Failed to install{} ACP agent CLI '{}': {}", machine ? " remote" : "",
                   needs.package, why);
  });
}

void download_adapter(const std::string& client_id, const AcpClientConfigs& configured) {
  const Needs needs(client_id, configured);
  if (needs.adapter.empty()) {
    throw AgentFailure(AgentFault::configuration,
                       fill_in("ACP client '{}' does not use a downloadable adapter", client_id));
  }
  require_npm();
  run_npm({"exec", "--yes", "--package=" + needs.adapter, "--", needs.adapter_tool, "--help"},
          std::nullopt, kForDownload, [&](const std::string& why) {
            return fill_in("Failed to predownload ACP adapter '{}': {}", needs.adapter, why);
          });
}

bool can_start_here(const AgentClients& clients, const std::string& id) try {
  const auto config = clients.find(id);
  if (!config || !config->enabled) return false;
  if (id == "corvale") return true;  // it is built in
  // What speaks for a program may come from the network, the program itself doesn't.
  std::string tool = config->command;
  const KnownAgent* known = find_known_agent(id);
  if (known && known->command == tool) tool = known->tool;
  return find_agent_program(agent_program(tool, {}, config->env)).has_value();
} catch (const Failure& failure) {
  log_warning("acp", fill_in("Can't look for {}: {}", id, failure.what()));
  return false;
}

}  // namespace brask
