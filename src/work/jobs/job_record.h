// What is known of a background job: a command of an agent that runs on while he does something
// else, or nothing.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

enum class BackgroundJobStatus { running, completed, failed, cancelled };
constexpr auto words(BackgroundJobStatus) {
  return std::array{"running", "completed", "failed", "cancelled"};
}

struct DaemonBackgroundJobView {
  std::string id;
  std::string session_id;
  std::string workspace_path;
  std::string title;
  std::string command;
  std::string cwd;
  BackgroundJobStatus status{};
  std::optional<std::int32_t> exit_code;  // none when a signal has ended it, or we have
  std::string started_at;
  std::string updated_at;
  std::optional<std::string> finished_at;
  std::string log_path;
  bool log_truncated = false;
  std::optional<std::string> last_output_line;  // that isn't blank
  std::uint64_t line_count = 0;
  std::uint64_t output_bytes = 0;
  std::optional<std::string> last_output_at;
  std::optional<std::string> on_complete_prompt;
  bool wake_on_complete = true;
  std::optional<std::string> shell;
  bool dismissed = false;  // the user doesn't want to see it any more
  std::string turn;        // of the session that has begun it
  std::string errand;      // that has begun it, if any has
  // Why it was cut off, when that has nothing to do with it: "Brask was closed".
  std::optional<std::string> cut_off;
  // The user has stopped the session that waited for the job: its end is told with his next words.
  bool waits_for_user = false;
  bool is_untold = false;  // its session doesn't know yet how it goes, or has ended
  // Whether its session is woken also when we had to end before the job. Earlier versions never did
  // that, and what they have left may be years old.
  bool wakes_late = false;
  bool stays_here = false;  // a model on this machine has begun it, and no other service reads it

  bool is_running() const { return status == BackgroundJobStatus::running; }

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("sessionId", it.session_id, required);
    f("workspacePath", it.workspace_path, required);
    f("title", it.title, required);
    f("command", it.command, required);
    f("cwd", it.cwd, required);
    f("status", it.status, required);
    f("exitCode", it.exit_code);
    f("startedAt", it.started_at, required);
    f("updatedAt", it.updated_at, required);
    f("finishedAt", it.finished_at);
    f("logPath", it.log_path, required);
    f("logTruncated", it.log_truncated);
    f("lastOutputLine", it.last_output_line);
    f("lineCount", it.line_count, required);
    f("outputBytes", it.output_bytes);
    f("lastOutputAt", it.last_output_at);
    f("onCompletePrompt", it.on_complete_prompt);
    f("wakeOnComplete", it.wake_on_complete, required);
    f("shell", it.shell);
    f("dismissed", it.dismissed, required);
    f("turnId", it.turn, omit_if(it.turn.empty()));
    f("errand", it.errand, omit_if(it.errand.empty()));
    f("cutOff", it.cut_off);
    f("waitsForUser", it.waits_for_user, omit_if(!it.waits_for_user));
    f("untold", it.is_untold, omit_if(!it.is_untold));
    f("wakesLate", it.wakes_late, omit_if(!it.wakes_late));
    f("staysHere", it.stays_here, omit_if(!it.stays_here));
  }
};

// A background job with its last output.
struct DaemonBackgroundJobDetail {
  DaemonBackgroundJobView view;
  std::vector<std::string> tail_lines;
  std::optional<std::uint64_t> log_bytes;
  std::optional<std::string> log_modified_at;

  static void fields(auto& f, auto& it) {
    DaemonBackgroundJobView::fields(f, it.view);
    f("tailLines", it.tail_lines);
    f("logBytes", it.log_bytes, null_when_absent);
    f("logModifiedAt", it.log_modified_at, null_when_absent);
  }
};

// The present moment, as records of background jobs have it. The texts are in the order of time,
// nearly.
std::string job_time();

}  // namespace brask
