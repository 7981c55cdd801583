// What tools and their commands tell the application beside the events of a session.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"
#include "base/text/ascii.h"
#include "sessions/events/frontend_event.h"

namespace brask {

struct ToolExecutionProgressInfo {
  static constexpr std::string_view tag = "ToolExecutionProgress";
  std::string tool_use_id;
  std::string tool_name;
  std::string progress_message;
  std::optional<float> percentage;
  std::uint64_t timestamp = 0;

  static void fields(auto& f, auto& it) {
    f("tool_use_id", it.tool_use_id);
    f("tool_name", it.tool_name);
    f("progress_message", it.progress_message);
    f("percentage", it.percentage, null_when_absent);
    f("timestamp", it.timestamp);
  }
};

struct ToolTerminalReadyInfo {
  static constexpr std::string_view tag = "ToolTerminalReady";
  std::string tool_use_id;
  std::string terminal_session_id;
  std::uint64_t timestamp = 0;

  static void fields(auto& f, auto& it) {
    f("tool_use_id", it.tool_use_id);
    f("terminal_session_id", it.terminal_session_id);
    f("timestamp", it.timestamp);
  }
};

// A shell command of a tool has begun or ended. Times are Unix seconds.
struct BackgroundCommandLifecycleInfo {
  static constexpr std::string_view tag = "BackgroundCommandLifecycle";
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

// "backend-event-toolterminalready" with {"type": "ToolTerminalReady", "value": {…}}.
//
// The commands of a running turn are heard by the same name, but without the envelope:
// there to_json(info) is the whole payload. The application knows both.
template <class Info>
FrontendEvent backend_event(const Info& info) {
  return {"backend-event-" + to_lower(Info::tag), {{"type", Info::tag}, {"value", to_json(info)}}};
}

}  // namespace brask
