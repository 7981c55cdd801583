/*
 * Finds the object that holds the shell's arguments, directly or one level down in a deferred
 * call, and renames a member there in place.
 */
#include "sessions/records/exec_command_input.h"

#include "base/text/trim.h"

namespace brask {

void normalize_exec_command_input(std::string_view tool_name, Json& input) {
  constexpr std::string_view kShell = "ExecCommand";
  JsonObject* arguments = input.object();
  if (arguments && tool_name == "CallDeferredTool") {
    const Json* tool = arguments->find("tool_name");
    Json* deferred = arguments->find("args");
    arguments = tool && deferred && tool->text() == kShell ? deferred->object() : nullptr;
  } else if (tool_name != kShell) {
    return;
  }
  Json* command = arguments ? arguments->find("command") : nullptr;
  if (!command) return;
  // Moved out first, since the pointer leads into the object and the erasing ends what it points
  // to.
  Json value = std::move(*command);
  arguments->erase("command");
  // A blank command yields to a "cmd" that is there, but is kept when there is none.
  if (!is_blank(value.text().value_or("")) || !arguments->find("cmd")) {
    arguments->set("cmd", std::move(value));
  }
}

}  // namespace brask
