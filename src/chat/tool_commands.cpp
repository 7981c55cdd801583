#include "agent/modes/tool_list.h"
#include "base/json/first_member.h"
#include "base/time/wall_clock.h"
#include "chat/dialog_commands.h"
#include "chat/live/live_sessions.h"

namespace brask {

namespace {

Json describe_tools(const auto& wanted) {
  JsonArray tools;
  for (const auto& tool : all_builtin_tools()) {
    if (wanted(*tool)) tools.push_back(describe_tool(*tool));
  }
  return tools;
}

Json cancel_tool(Call& call, DaemonPermissionBroker& permissions) {
  const auto id =
      first_text(call.params(), {"toolUseId", "tool_use_id", "toolId", "tool_id", "callId"});
  if (!id) throw Failure("Missing 'toolUseId' parameter");
  if (permissions.resolve({*id}, PermissionReply::reject, "Cancelled by user")) return nullptr;
  throw Failure("Cannot cancel running tool '" + *id +
                "' individually in the Electron daemon runtime; cancel the active dialog turn "
                "instead");
}

std::uint64_t execution_of(const Call& call) {
  const auto id = first_natural(call.params(), {"execSessionId", "exec_session_id"});
  if (!id) throw Failure("Missing 'execSessionId' parameter");
  return *id;
}

// Commands end with the turn that has started them, so there is never one left to be read.
Json output_of_gone_command(Call& call) {
  const std::int64_t now = unix_seconds();
  return {{"metadata",
           {{"execSessionId", execution_of(call)},
            {"command", ""},
            {"status", "pruned"},
            {"remote", first_boolean(call.params(), {"remote"}).value_or(false)},
            {"tty", false},
            {"terminalSize", nullptr},
            {"startedAt", now},
            {"endedAt", now},
            {"retainedBytes", 0},
            {"retainedLimitBytes", 262144},
            {"truncatedFromStart", false}}},
          {"cursor", 0},
          {"reset", true},
          {"snapshot", ""},
          {"chunks", JsonArray()}};
}

void add_background_command_commands(Router& router) {
  router.add("list_background_command_activities", [](Call&) -> Json {
    return {{"activities", JsonArray()}};
  });
  router.add("read_background_command_output", output_of_gone_command);
  router.add("send_background_command_input", [](Call& call) -> Json {
    execution_of(call);
    return nullptr;
  });
  router.add("control_background_command", [](Call& call) -> Json {
    execution_of(call);
    const std::string action = call.optional_deciding_text("action").value_or("interrupt");
    if (action != "interrupt" && action != "kill") {
      throw Failure("Unsupported background command action: '" + action + "'");
    }
    return nullptr;
  });
}

}  // namespace

void add_tool_commands(Router& router, LiveSessions& sessions) {
  router.add("get_all_tools_info",
             [](Call&) { return describe_tools([](const KernelTool&) { return true; }); });
  router.add("get_readonly_tools_info", [](Call&) { return describe_tools(is_read_only_tool); });
  router.add("get_tool_info", [](Call& call) {
    const std::string name = call.filled_text("toolName", "tool_name");
    const Json found = describe_tools([&](const KernelTool& tool) { return tool.name() == name; });
    return found.array()->empty() ? Json() : found.array()->front();
  });
  add_background_command_commands(router);
  router.add("cancel_tool", urgent(),
             [&](Call& call) { return cancel_tool(call, sessions.permissions()); });
}

}  // namespace brask
