// What agents send with their calls about background jobs.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

// The command is text for a shell, which `shell` may name. Unless the call says otherwise, the end
// of the job wakes the session.
struct StartJobRequest {
  std::string session_id;
  std::string workspace_path;
  std::string title;
  std::string command;
  std::optional<std::string> cwd;
  std::optional<std::string> on_complete_prompt;
  bool wake_on_complete = true;
  std::optional<std::string> shell;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("workspacePath", it.workspace_path, alias("workspace_path"), required_in_array);
    f("title", it.title, required);
    f("command", it.command, required);
    f("cwd", it.cwd);
    f("onCompletePrompt", it.on_complete_prompt, alias("on_complete_prompt"));
    f("wakeOnComplete", it.wake_on_complete, alias("wake_on_complete"));
    f("shell", it.shell);
  }
};

// Only the job has to be named. Its keys are taken in either spelling, so "job_id" does as well as
// "jobId".
struct ReadJobRequest {
  std::string job_id;
  // Optional, so that a call without a number can be told from one that asks for 0 lines.
  std::optional<std::uint64_t> tail_lines;
  std::optional<std::string> session_id;  // of who reads it

  static void fields(auto& f, auto& it) {
    f("jobId", it.job_id, required, alias("job_id"));
    f("tailLines", it.tail_lines, alias("tail_lines"));
    f("sessionId", it.session_id, alias("session_id"));
  }
};

// Nothing is required: an empty object is a valid request, with neither session nor workspace set.
struct ListJobsRequest {
  std::optional<std::string> session_id;
  std::optional<std::string> workspace_path;
  bool include_dismissed = false;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, alias("session_id"));
    f("workspacePath", it.workspace_path, alias("workspace_path"));
    f("includeDismissed", it.include_dismissed, alias("include_dismissed"));
  }
};

// job_in in job_tools.cpp looks for the same two keys, so another alias has to be added there too.
struct JobTargetRequest {
  std::string job_id;

  static void fields(auto& f, auto& it) { f("jobId", it.job_id, required, alias("job_id")); }
};

}  // namespace brask
