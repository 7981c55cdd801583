#include "terminals/run_once.h"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <utility>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/process/run.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

Json run_once(const ExecuteCommandRequest& request, const Terminals& terminals) {
  using std::chrono::milliseconds;
  constexpr std::uint64_t kUsualLimit = 30'000;
  constexpr milliseconds kLastWords(250);

  const auto refuse_remote = [] { throw remote_terminal_failure("SSH_PTY_CAPTURE_UNSUPPORTED"); };
  if (!request.connection_id.value_or("").empty()) refuse_remote();
  if (is_blank(request.command)) throw Failure("Command must not be empty");

  const std::string session_id(trim(request.session_id.value_or("")));
  const auto session = session_id.empty() ? nullptr : terminals.get(session_id);
  if (session && session->plan().way) refuse_remote();
  const Shell shell =
      session ? session->plan().shell : resolve_shell(request.shell_id, request.shell_type);
  Command command{
      .program = shell.path,
      .arguments = shell.type.command_arguments(request.command),
      .directory = session ? session->directory() : resolve_working_directory(request.cwd).string(),
      .environment = request.env.value_or(Environment()),
      .never_outlives_us = true};
  if (session) command.environment.merge(Environment(session->plan().environment));

  const std::string id = new_uuid();
  const auto tell = [&](std::string_view type, Json payload) {
    if (!session) return;
    payload.set("command_id", id);
    session->tell(type, std::move(payload));
  };
  tell("CommandStarted", {{"command", request.command}});

  Output output;
  std::optional<int> exit_code;
  bool is_late = false;
  try {
    // More than anybody waits for doesn't fit into a moment in time.
    constexpr std::uint64_t kLongest = std::uint64_t{365} * 24 * 60 * 60 * 1000;
    const std::uint64_t limit = std::min(request.timeout_ms.value_or(0), kLongest);
    output = run(std::move(command), {.time = milliseconds(limit == 0 ? kUsualLimit : limit),
                                      .keep_end = true,
                                      .leave_rest_after = kLastWords});
    if (output.status.signal == 0) exit_code = output.status.code;
  } catch (TimedOut& late) {
    output = std::move(late.output);
    is_late = true;
  } catch (const std::system_error& error) {
    tell("CommandFinished", {{"exit_code", -1}});
    throw Failure("Failed to spawn command via '" + shell.path + "': " + error.what());
  }
  const std::string shown = to_utf8(output.text + output.errors);
  if (session && !shown.empty() && !request.prevent_history) session->show(shown);
  tell("CommandFinished", {{"exit_code", exit_code.value_or(-1)}});
  return {{"command", request.command},
          {"commandId", id},
          {"output", shown},
          {"exitCode", exit_code},
          {"completionReason", is_late ? "timedOut" : "completed"}};
}

}  // namespace brask
