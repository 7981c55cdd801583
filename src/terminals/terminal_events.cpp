/*
 * Sends an event with its whole payload as "terminal_event" first, then repeats output, exit and
 * destruction under names of their own with little more than the terminal's id.
 */
#include "terminals/terminal_events.h"

#include <utility>

namespace brask {

void emit_terminal_event(const EventBus& events, std::string_view type, Json payload) {
  // Both are taken before the payload is moved from.
  const Json id = std::as_const(payload)["session_id"];
  const Json exit_code = std::as_const(payload)["exit_code"];
  events.emit("terminal_event", {{"payload", std::move(payload)}, {"type", type}});
  if (type == "Data") events.emit("terminal-output", {{"terminal_id", id}});
  if (type == "Exit") {
    events.emit("terminal-exit", {{"exit_code", exit_code}, {"terminal_id", id}});
  }
  if (type == "SessionDestroyed") events.emit("terminal-closed", {{"terminal_id", id}});
}

}  // namespace brask
