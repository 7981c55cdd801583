#include <cstdlib>
#include <string>
#include <system_error>
#include <vector>

#include "base/json/path_text.h"
#include "base/json/record_code.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/commands.h"
#include "settings/managed_runtimes.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

// Both streams of an answer fit into one line of the protocol, whatever has to be
// escaped in them.
constexpr std::size_t kMostOutput = 4 * 1024 * 1024;
// A program may leave something running that holds its output open.
constexpr auto kListenOn = std::chrono::milliseconds(200);

struct EnvVar {
  std::string key;
  std::string value;
  static void fields(auto& f, auto& it) {
    f("key", it.key, required);
    f("value", it.value, required);
  }
};

struct RunCommandRequest {
  bool controller_local = false;  // the shell sends these two, but one machine is like another
  std::optional<std::string> workspace_id;
  std::string command;
  std::vector<std::string> args;
  std::optional<std::string> cwd;
  std::optional<std::vector<EnvVar>> env;

  static void fields(auto& f, auto& it) {
    f("controllerLocal", it.controller_local);
    f("workspaceId", it.workspace_id);
    f("command", it.command, required);
    f("args", it.args);
    f("cwd", it.cwd);
    f("env", it.env);
  }
};

bool looks_like_a_path(std::string_view command) {
  return command.starts_with('.') || command.find_first_of("/\\") != std::string_view::npos;
}

// Which outside programs there are: along the PATH as it is now, and then where package managers
// put things.
class ProgramProbe {
 public:
  ProgramProbe() : directories_(split_search_path(own_search_path())) {
    Directories usual = {"/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/bin"};
    if (const char* home = std::getenv("HOME"); home && *home) {
      usual.push_back(std::filesystem::path(home) / ".cargo" / "bin");
      usual.push_back(std::filesystem::path(home) / ".local" / "bin");
    }
    for (const auto& directory : existing_once(usual)) directories_.push_back(directory);
  }

  // The file of a command. White space around the name doesn't count; a name with a slash, or one
  // that begins with a dot, is a path.
  std::optional<std::string> find(std::string_view command) const {
    command = trim(command);
    if (looks_like_a_path(command)) {
      return is_program(command) ? std::optional<std::string>(command) : std::nullopt;
    }
    auto found = find_program(command, directories_);
    // What a version manager has installed only the user's shell knows, and our servers find it.
    if (!found) found = find_tool(command);
    return found ? std::optional(to_utf8(found->native())) : std::nullopt;
  }

  // The same, and behind it the runtimes that the application installed itself.
  Json capability(const std::string& command, const ManagedRuntimes& runtimes) const {
    const auto answer = [&](const Json& source, const Json& path) {
      return Json{{"command", command},  // as it was asked for
                  {"available", !path.is_null()},
                  {"source", source},
                  {"resolvedPath", path}};
    };
    if (const auto path = find(command)) return answer("system", path);
    const auto managed = looks_like_a_path(command) ? std::nullopt : runtimes.find(trim(command));
    return managed ? answer("managed", to_utf8(managed->native())) : answer({}, {});
  }

 private:
  Directories directories_;
};

std::string printable(const std::string& output, bool cut) {
  std::string text = to_utf8(output);
  if (cut) text += "\n[The rest of the output was left out]";
  return text;
}

Json run_system_command(const RunCommandRequest& request) {
  Command command{.program = std::string(trim(request.command)), .arguments = request.args};
  if (command.program.empty()) throw Failure("Command must not be empty");
  if (const auto found = ProgramProbe().find(command.program)) command.program = *found;
  command.directory = path_text(request.cwd).value_or("");
  for (const auto& [key, value] : request.env.value_or(std::vector<EnvVar>())) {
    command.environment[key] = value;
  }
  try {
    const Output output = run(command, {.output = kMostOutput, .leave_rest_after = kListenOn});
    return {{"exitCode", output.status.code},
            {"stdout", printable(output.text, output.text_cut)},
            {"stderr", printable(output.errors, output.errors_cut)},
            {"success", output.status.success()}};
  } catch (const std::system_error& error) {
    throw Failure("Failed to execute command '" + command.program + "': " + error.code().message());
  }
}

std::vector<std::string> names_in(const JsonArray& list) {
  std::vector<std::string> names;
  for (const Json& name : list) {
    if (!name.text()) throw Failure("All entries in 'commands' must be strings");
    names.emplace_back(*name.text());
  }
  return names;
}

Json check_response(const std::optional<std::string>& path) {
  return {{"exists", path.has_value()}, {"path", path}};
}

Json check_commands(Call& call) {
  const JsonArray* commands = call.value("commands").array();
  if (!commands) throw Failure("Missing 'commands' array parameter");
  const ProgramProbe probe;
  JsonArray answers;
  for (const auto& name : names_in(*commands)) {
    answers.push_back(JsonArray{name, check_response(probe.find(name))});
  }
  return answers;
}

Json runtime_capabilities(Call& call, const ManagedRuntimes& runtimes) {
  const Json& asked = call.value("commands");
  if (!asked.is_null() && !asked.array()) {
    throw Failure("'commands' parameter must be an array of strings");
  }
  auto names = asked.is_null() ? std::vector<std::string>() : names_in(*asked.array());
  if (names.empty()) {
    names = {"node", "npm", "npx", "python", "python3", "pandoc", "soffice", "pdftoppm"};
  }
  const ProgramProbe probe;
  JsonArray capabilities;
  for (const auto& name : names) capabilities.push_back(probe.capability(name, runtimes));
  return capabilities;
}

}  // namespace

void add_system_commands(Router& router, const StorageRoots& roots) {
  router.add("check_command_exists",
             [](Call& call) { return check_response(ProgramProbe().find(call.text("command"))); });
  router.add("check_commands_exist", check_commands);
  router.add("get_runtime_capabilities",
             [runtimes = ManagedRuntimes(runtimes_root(roots))](Call& call) {
               return runtime_capabilities(call, runtimes);
             });
  router.add("run_system_command", [](Call& call) {
    return run_system_command(call.read<RunCommandRequest>("Invalid run_system_command request"));
  });
}

}  // namespace brask
