#include "agent/tools/shell_command.h"

#include <algorithm>

#include "agent/engine_session.h"
#include "agent/permission/foreign_programs.h"
#include "agent/permission/programs.h"
#include "agent/permission/shown_files.h"
#include "agent/permission/unnamed_secrets.h"
#include "agent/tools/tool_arguments.h"
#include "agent/workspace/only_looking.h"
#include "agent/workspace/running_commands.h"
#include "agent/workspace/shell.h"
#include "base/crypto/random.h"
#include "base/git/run_git.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/shell_quote.h"
#include "models/engine_settings.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

constexpr std::string_view kSession = "CORVALE_SESSION";

auto is_named(std::string_view name) {
  return [name](const auto& variable) { return equal_ignoring_case(variable.first, name); };
}

// Where the session has programs of its own, as a PATH has it.
std::string session_programs(const EngineSettings& config) {
  const std::string& directory = config.programs.native();
  // One with a colon would stand for two others.
  return directory.find(':') == directory.npos ? directory : "";
}

void prepend_to_path(Environment& environment, const std::string& path) {
  if (path.empty()) return;
  const auto found = std::ranges::find_if(environment, is_named("PATH"));
  std::string& variable = found == environment.end() ? environment["PATH"] : found->second;
  variable = variable.empty() ? path : path + ":" + variable;
}

// The whole outputs of commands are kept for the agent to read on. Even a command that runs unasked
// can write much, and again and again, so the oldest ones go before the disk is full.
void make_room(const std::filesystem::path& outputs) {
  constexpr std::uintmax_t kMostBytes = std::uintmax_t{1} << 30;
  struct Kept {
    std::filesystem::file_time_type written;
    std::filesystem::path path;
    std::uintmax_t size;
  };
  std::vector<Kept> all;
  std::uintmax_t total = 0;
  std::error_code error;
  for (std::filesystem::directory_iterator at(outputs, error), end; !error && at != end;
       at.increment(error)) {
    std::error_code gone;
    const Kept kept{at->last_write_time(gone), at->path(), at->file_size(gone)};
    if (gone) continue;
    total += kept.size;
    all.push_back(kept);
  }
  std::ranges::sort(all, {}, &Kept::written);
  for (const Kept& oldest : all) {
    if (total <= kMostBytes) return;
    std::filesystem::remove(oldest.path, error);
    if (!error) total -= oldest.size;  // another command may have removed it
  }
}

}  // namespace

bool runs_only_reading(const Json& arguments, const EngineSettings& config) {
  const auto command = arguments["command"].text();
  return command && only_reads(*command, is_powershell(config.shell_executable));
}

PreparedCommand prepare_command(std::string line, std::optional<ShellEnvPolicy> policy,
                                bool unasked, const std::filesystem::path& session) {
  PreparedCommand prepared{.line = std::move(line)};
  Environment& environment = prepared.environment = own_environment();
  if (unasked) {
    prepared.line = without_foreign_programs(std::move(prepared.line));
    environment = without_keys(std::move(environment));
    // The user's profile would bring back what is left out, so it only gets to say where programs
    // are.
    prepared.login = false;
    environment.insert_or_assign("PATH", tool("").environment["PATH"]);
    // These name programs to run, or have searches follow links.
    for (const char* name :
         {"BASH_ENV", "ENV", "LESS", "LESSOPEN", "LESSCLOSE", "RIPGREP_CONFIG_PATH"}) {
      environment.erase(name);
    }
  }
  if (!(policy && std::ranges::any_of(policy->set, is_named(kSession)))) {
    std::erase_if(environment, is_named(kSession));
    if (!session.empty()) environment[std::string(kSession)] = session;
  }
  environment = filter_env(environment, policy);
  speak_utf8(environment);
  // Else git writes names as numbers, by which no tool finds them; and a power cut soon after a
  // commit leaves objects empty, with which it refuses the whole repository.
  add_settings(environment, {{"core.quotepath", "false"}, {"core.fsync", "all"}});
  if (!unasked) return prepared;
  forbid_foreign_programs(environment);
  keep_whole_places(environment);
  return prepared;
}

PreparedCommand prepare_command(std::string line, const ToolCtx& context, bool unasked) {
  if (!context.workspace.is_remote()) {
    return prepare_command(std::move(line), context.config.shell_environment_policy, unasked,
                           context.session_directory);
  }
  if (!unasked) return {.line = std::move(line)};
  PreparedCommand prepared{.line = without_foreign_programs(std::move(line)), .login = false};
  forbid_foreign_programs(prepared.environment);
  return prepared;
}

std::vector<PermissionIntent> exec_intent(const Json& arguments, std::string workdir,
                                          const EngineSettings& config) {
  const std::string command(arguments["command"].text().value_or(""));
  if (is_blank(command)) return {};
  return {ExecShellIntent{command, std::move(workdir), is_powershell(config.shell_executable)}};
}

ToolOutput run_shell_command(const Json& arguments, const ToolCtx& context, std::string_view tool,
                             const std::string& workdir, std::string_view file_prefix) {
  constexpr std::uint64_t kMostSeconds = 3600;
  const auto command = trimmed_text(arguments["command"]);
  if (!command) refuse(std::string(tool) + " requires a non-empty `command`");
  const std::uint64_t seconds = arguments["timeout_s"].natural().value_or(0);
  // What is said of the cut needs room as well, else the whole would be cut once more.
  constexpr std::uint64_t kRemarks = 500;
  const std::uint64_t most = context.config.tool_output_max_chars;
  const auto output_path = EngineSession(context.session_directory).outputs() /
                           (std::string(file_prefix) + "_" + new_hex_id() + ".txt");
  ExecRequest request = {
      .workdir = workdir,
      .output_path = output_path,
      .shell = context.config.shell_executable,
      .timeout_secs = std::min(seconds ? seconds : context.config.bash_timeout_s, kMostSeconds),
      .max_output_chars = most > 2 * kRemarks ? most - kRemarks : most};
  PreparedCommand prepared = prepare_command(*command, context, context.unasked);
  request.command = std::move(prepared.line);
  request.env = std::move(prepared.environment);
  request.login = prepared.login;
  request.env[kCommandMark] = command_mark(context.session_id, context.turn_id, context.call_id);
  if (std::ranges::any_of(read_line(*command).commands, looks_for_texts)) {
    request.hide = [&](std::string& output) {
      return hide_secret_matches({*command, workdir}, context.workspace, output);
    };
  }
  // Another machine has programs of its own.
  const std::string programs =
      context.workspace.is_remote() ? "" : session_programs(context.config);
  if (!request.login || is_powershell(request.shell)) {
    prepend_to_path(request.env, programs);
  } else if (!programs.empty()) {
    // The user's profile may make a PATH of its own.
    request.command = "PATH=" + shell_quote(programs) + ":$PATH; " + request.command;
  }
  ExecResult result;
  try {
    // For other commands the directory is made.
    if (runs_only_reading(arguments, context.config) && !context.workspace.is_remote() &&
        !context.workspace.stat(workdir).exists) {
      throw ToolError(ToolError::Kind::failed, "There is no directory " + workdir);
    }
    result = context.workspace.exec_command(request);
  } catch (const WorkspaceError& error) {
    throw ToolError(ToolError::Kind::failed, error.what());
  }
  constexpr std::uintmax_t kLarge = 64 << 10;  // thousands of smaller ones do no harm
  std::error_code removed;
  if (const auto size = std::filesystem::file_size(output_path, removed);
      !removed && size > kLarge) {
    make_room(output_path.parent_path());
  }
  const bool is_error = result.exit_code != 0 || result.timed_out || result.cancelled;
  const bool in_vain = is_error && context.unasked && !context.workspace.is_remote() &&
                       tells_of_refusal(result.output, request.env);
  if (in_vain) result.output.append("\n").append(kCouldOnlyLook);
  return {.text = std::move(result.output),
          .full_output_path = output_path,
          .structured = Json{{"exit_code", result.exit_code},
                             {"duration_s", result.elapsed_secs},
                             {"timed_out", result.timed_out},
                             {"cancelled", result.cancelled},
                             {"output_path", output_path.string()}},
          .is_error = is_error,
          .looked_in_vain = in_vain};
}

}  // namespace brask
