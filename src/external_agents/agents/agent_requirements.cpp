#include "external_agents/agents/agent_requirements.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "base/async/parallel.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/os_error.h"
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

constexpr auto kForVersion = 3s;
constexpr auto kForInstallation = 600s;
constexpr auto kForDownload = 120s;
constexpr std::size_t kLongestSummary = 240;

// Runs a program with these arguments. Throws Failure when that can't be.
using RunProgram =
    std::function<Output(const std::string& program, const std::vector<std::string>& arguments,
                         const AcpClientConfig& config, Duration limit)>;
// The file of a program, or nothing. Throws Failure when nobody can tell.
using FindProgram = std::function<std::optional<std::string>(const std::string& program,
                                                             const AcpClientConfig& config)>;

// What an agent needs.
struct Needs {
  AcpClientConfig config;
  std::string tool;
  std::string package = {};
  std::string adapter = {};
  std::string adapter_tool = {};
  std::string profile = {};
  bool is_antigravity = false;

  Needs(const std::string& id, const AcpClientConfigs& configured) {
    const auto found = configured.find(id);
    const KnownAgent* known = find_known_agent(id);
    if (found != configured.end()) {
      config = found->second;
    } else if (known) {
      config = known->config();
    } else {
      config.command = id;
    }
    tool = config.command;
    if (known) {
      package = known->package;
      adapter = known->adapter;
      adapter_tool = known->adapter_tool;
      profile = known->profile;
      // The command only starts the adapter, which needs the agent itself as well.
      if (!adapter.empty()) tool = known->tool;
    }
    is_antigravity = brask::is_antigravity(id, config.command);
  }
};

std::string summary(const Output& output) {
  for (const std::string* text : {&output.errors, &output.text}) {
    const std::string words = to_utf8(*text);
    if (!is_blank(words)) return shortened(trim(words), kLongestSummary, "...");
  }
  return "Command exited unsuccessfully";
}

struct Machine {
  FindProgram find;
  RunProgram run;
  std::string path_name;  // in notes: "PATH"
  std::chrono::seconds patience;
  std::function<AcpRequirementProbeItem(const Needs&)> probe_adapter;
  std::string no_adapter;  // the note, with a place for its package
};

AcpRequirementProbeItem probe_tool(const Needs& needs, const Machine& machine) {
  AcpRequirementProbeItem item{.name = needs.tool};
  try {
    item.path = machine.find(needs.tool, needs.config);
    item.installed = item.path.has_value();
    if (!item.installed) return item;
    const Output output = machine.run(needs.tool, {"--version"}, needs.config, machine.patience);
    if (!output.status.success()) {
      item.error = summary(output);
      return item;
    }
    item.version = first_line(output.text);
    if (!item.version) item.version = first_line(output.errors);
  } catch (const TimedOut&) {
    item.error =
        fill_in("Timed out after {}s while checking {}", machine.patience.count(), item.name);
  } catch (const Failure& failure) {
    item.error = failure.what();
  }
  return item;
}

AcpClientRequirementProbe probe_agent(const std::string& id, const AcpClientConfigs& configured,
                                      const Machine& machine) {
  const Needs needs(id, configured);
  AcpClientRequirementProbe probe{.id = id, .tool = probe_tool(needs, machine)};
  probe.runnable = probe.tool.installed;
  if (!probe.runnable) {
    probe.notes.push_back(fill_in("{} is not available on {}", needs.tool, machine.path_name));
  }
  if (!needs.adapter.empty()) {
    probe.adapter = machine.probe_adapter(needs);
    if (!probe.adapter->installed) {
      probe.runnable = false;
      const bool names_it = machine.no_adapter.find("{}") != std::string::npos;
      probe.notes.push_back(names_it ? fill_in(machine.no_adapter, needs.adapter)
                                     : machine.no_adapter);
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
  if (!needs.is_antigravity || !probe.runnable) return probe;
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

std::vector<AcpClientRequirementProbe> probe_all(
    const std::vector<std::string>& ids,
    const std::function<AcpClientRequirementProbe(const std::string&)>& probe) {
  constexpr std::size_t kAtOnce = 8;
  std::vector<AcpClientRequirementProbe> probes(ids.size());
  each_in_parallel(kAtOnce, probes, [&](auto& it) { it = probe(ids[&it - probes.data()]); });
  return probes;
}

std::vector<std::string> all_ids(const AcpClientConfigs& configured) {
  std::vector<std::string> ids;
  for (const auto& [id, config] : configured) ids.push_back(id);
  for (const KnownAgent& it : known_agents()) {
    if (!configured.contains(std::string(it.id))) ids.emplace_back(it.id);
  }
  std::ranges::sort(ids);
  return ids;
}

AcpClientRequirementProbe built_in_probe() {
  return {.id = "corvale",
          .tool = {.name = "brask-corvale",
                   .installed = true,
                   .version = "1.2.0",
                   .path = "built in (runs inside the daemon)"},
          .runnable = true};
}

Output run_here(const std::string& program, const std::vector<std::string>& arguments,
                const AcpClientConfig& config, Duration limit) {
  Command command = agent_program(program, arguments, config.env);
  if (is_antigravity("", program)) drop_google_keys(command);
  try {
    return run(std::move(command), {.time = limit});
  } catch (const std::system_error& error) {
    throw Failure(os_error(error.code()));
  }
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
  const auto ask_npm = [&](const std::vector<std::string>& arguments) -> std::optional<Output> {
    try {
      Output output = run_here("npm", arguments, {}, kForVersion);
      if (output.status.success()) return output;
      item.error = summary(output);
    } catch (const TimedOut&) {
      item.error = "Timed out while checking command";
    } catch (const Failure& failure) {
      item.error = failure.what();
    }
    return std::nullopt;
  };
  if (const auto listed = ask_npm({"ls", "-g", "--json", "--depth=0", needs.adapter})) {
    try {
      const Json list = parse_json(listed->text);
      if (const auto version = list["dependencies"][needs.adapter]["version"].text()) {
        return {needs.adapter, true, std::string(*version), "npm global"};
      }
    } catch (const JsonError&) {
    }
  }
  if (ask_npm({"exec", "--offline", "--yes", "--package=" + needs.adapter, "--", needs.adapter_tool,
               "--help"})) {
    return {needs.adapter, true, std::nullopt, "npm offline cache"};
  }
  return item;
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

// Runs npm here or there.
void run_npm(const std::vector<std::string>& arguments, const std::optional<CommandTarget>& machine,
             Duration limit, const std::function<std::string(const std::string&)>& complaint) {
  const auto fail = [&](const std::string& why) {
    throw AgentFailure(AgentFault::service, complaint(why));
  };
  try {
    Output output;
    if (machine) {
      std::string line = "npm";
      for (const std::string& argument : arguments) line += " " + shell_quote(argument);
      output = machine->run(in_user_shell(line), "", limit);
    } else {
      output = run_here("npm", arguments, {.env = impatient()}, limit);
    }
    if (!output.status.success()) fail(summary(output));
  } catch (const TimedOut&) {
    fail(machine ? "command timed out" : "Timed out while checking command");
  } catch (const AgentFailure&) {
    throw;
  } catch (const Failure& failure) {
    fail(failure.what());
  }
}

// With the directories that installers of agents use, and not every login shell knows. They may
// have been made a moment ago.
std::string with_users_programs(const std::string& search_path) {
  Directories directories = split_search_path(search_path);
  if (const char* home = std::getenv("HOME"); home && *home) {
    const std::filesystem::path own = home;
    add_new(directories,
            existing_once({own / ".local/bin", own / ".cargo/bin", own / ".npm-global/bin"}));
  }
  return join_search_path(directories);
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
  Command command = tool(program, std::move(arguments));
  command.directory = kNobodysDirectory;
  const std::string usual = with_users_programs(command.environment["PATH"]);
  command.environment["PATH"] = usual;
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
export PATH
)";
  // Not in the arguments, which anybody on that machine may read.
  return "__marivex_line=" + shell_quote(std::string(kPrelude) + command) +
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

std::vector<AcpClientRequirementProbe> probe_agents(const AcpClientConfigs& configured) {
  const Machine here{.find =
                         [](const std::string& program, const AcpClientConfig& config) {
                           return find_agent_program(agent_program(program, {}, config.env));
                         },
                     .run = run_here,
                     .path_name = "PATH",
                     .patience = kForVersion,
                     .probe_adapter = probe_adapter_here,
                     .no_adapter = "{} is not installed in npm global or offline cache"};
  return probe_all(all_ids(configured), [&](const std::string& id) {
    return id == "corvale" ? built_in_probe() : probe_agent(id, configured, here);
  });
}

std::vector<AcpClientRequirementProbe> probe_agents(const AcpClientConfigs& configured,
                                                    const CommandTarget& machine) {
  constexpr auto kLimit = 30s;
  const auto find = [&](const std::string& program,
                        const AcpClientConfig& config) -> std::optional<std::string> {
    const Output output =
        machine.run(in_user_shell(shell_exports(config.env) + "command -v " + shell_quote(program)),
                    "", kLimit);
    if (output.status.success()) return first_line(output.text);
    if (is_blank(output.errors) && is_blank(output.text)) return std::nullopt;  // simply not there
    throw Failure(summary(output));
  };
  const Machine there{.find = find,
                      .run =
                          [&](const std::string& program, const std::vector<std::string>& arguments,
                              const AcpClientConfig& config, Duration limit) {
                            std::string line =
                                remote_environment(config.env, is_antigravity("", program)) +
                                shell_quote(program);
                            for (const std::string& argument : arguments)
                              line += " " + shell_quote(argument);
                            return machine.run(in_user_shell(line), "", limit);
                          },
                      .path_name = "remote PATH",
                      .patience = kLimit,
                      .probe_adapter =
                          [&](const Needs& needs) {
                            AcpRequirementProbeItem item{.name = needs.adapter};
                            try {
                              item.path = find("npx", needs.config);
                              item.installed = item.path.has_value();
                              if (!item.installed)
                                item.error = "npx is not available on remote PATH";
                            } catch (const Failure& failure) {
                              item.error = failure.what();
                            }
                            return item;
                          },
                      .no_adapter = "npx is not available on remote PATH"};
  return probe_all(all_ids(configured),
                   [&](const std::string& id) { return probe_agent(id, configured, there); });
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
