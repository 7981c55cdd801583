#include "agent/modes/tool_list.h"
#include "base/json/first_member.h"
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
  if (permissions.resolve(*id, PermissionReply::reject, "Cancelled by user")) return nullptr;
  throw Failure("Cannot cancel running tool '" + *id +
                "' individually in the Electron daemon runtime; cancel the active dialog turn "
                "instead");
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
  router.add("cancel_tool", [&](Call& call) { return cancel_tool(call, sessions.permissions()); });
}

}  // namespace brask
