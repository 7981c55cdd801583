#include "terminals/run_once.h"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <utility>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/process/run_to_show.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

ExecuteCommandResponse run_once(const ExecuteCommandRequest& request, const Terminals& terminals) {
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

  ExecuteCommandResponse response{.command = request.command,
                                  .command_id = new_uuid(),
                                  .output = {},
                                  .exit_code = {},
                                  .completion_reason = "completed"};
  const auto tell = [&](std::string_view type, Json payload) {
    if (!session) return;
    payload.set("command_id", response.command_id);
    session->tell(type, std::move(payload));
  };
  tell("CommandStarted", {{"command", request.command}});

  Output output;
  try {
    // More than anybody waits for doesn't fit into a moment in time.
    constexpr std::uint64_t kLongest = std::uint64_t{365} * 24 * 60 * 60 * 1000;
    const std::uint64_t limit = std::min(request.timeout_ms.value_or(0), kLongest);
    output = run_to_show(
        std::move(command),
        {.time = milliseconds(limit == 0 ? kUsualLimit : limit), .leave_rest_after = kLastWords});
    if (output.status.signal == 0) response.exit_code = output.status.code;
  } catch (TimedOut& late) {
    output = std::move(late.output);
    response.completion_reason = "timedOut";
  } catch (const std::system_error& error) {
    tell("CommandFinished", {{"exit_code", -1}});
    throw Failure("Failed to spawn command via '" + shell.path + "': " + error.what());
  }
  response.output = to_utf8(output.text + output.errors);
  if (session && !response.output.empty() && !request.prevent_history) {
    session->show(response.output);
  }
  tell("CommandFinished", {{"exit_code", response.exit_code.value_or(-1)}});
  return response;
}

}  // namespace brask
