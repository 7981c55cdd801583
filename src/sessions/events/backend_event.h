// What tools and their commands tell the application beside the events of a session.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

// A shell command of a tool has begun or ended. Times are Unix seconds.
struct BackgroundCommandLifecycleInfo {
  std::optional<std::string> agent_session_id;
  std::int32_t exec_session_id = 0;  // the same at the beginning and the end
  std::string command;
  std::optional<std::string> workdir;
  bool remote = false;
  bool tty = false;
  std::string status;  // "running", "completed", "failed", "killed" or "cancelled"
  std::optional<std::int32_t> exit_code;
  std::uint64_t started_at = 0;
  std::optional<std::uint64_t> ended_at;
  std::uint64_t timestamp = 0;

  static void fields(auto& f, auto& it) {
    f("agent_session_id", it.agent_session_id, null_when_absent);
    f("exec_session_id", it.exec_session_id);
    f("command", it.command);
    f("workdir", it.workdir, null_when_absent);
    f("remote", it.remote);
    f("tty", it.tty);
    f("status", it.status);
    f("exit_code", it.exit_code, null_when_absent);
    f("started_at", it.started_at);
    f("ended_at", it.ended_at, null_when_absent);
    f("timestamp", it.timestamp);
  }
};

}  // namespace brask
