/*
 * Serves the commands about tools: describing the built-in ones, cancelling one that waits for
 * permission, and following what agents run in the background. The background commands are looked
 * up in AgentCommands for each call, and their output is read from the file they write to. The
 * size of that file is the cursor by which read_output tells whether a caller has seen everything.
 * Ending a command goes through control, which also emits the event about it.
 */
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>

#include "agent/modes/tool_list.h"
#include "base/json/first_member.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "chat/commands.h"
#include "chat/live/live_sessions.h"
#include "chat/remote/agent_commands.h"

namespace brask {

namespace {

// `wanted` is called with each built-in tool, so a function works here as well as a lambda.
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
  // Cancelling means rejecting the tool's open permission question. Where resolve finds nothing to
  // reject, the caller is told to cancel the turn.
  if (permissions.resolve({*id}, PermissionReply::reject, "Cancelled by user")) return nullptr;
  throw Failure("Cannot cancel running tool '" + *id +
                "' individually in the Electron daemon runtime; cancel the active dialog turn "
                "instead");
}

std::uint64_t execution_of(const Call& call) {
  const auto id = first_natural(call.params(), {"execSessionId", "exec_session_id"});
  // Fails instead of falling back to 0, so a call without an id can't reach some other command.
  if (!id) throw Failure("Missing 'execSessionId' parameter");
  return *id;
}

// 256 KiB, the most output that one answer carries.
constexpr std::size_t kMostOutput = 262144;

// Nothing for what is no file: reading a pipe or a terminal would take it away from others.
std::size_t size_of(const std::filesystem::path& output) {
  std::error_code is_none;
  // With the error code, a missing file gives 0 too instead of throwing.
  const auto size = std::filesystem::file_size(output, is_none);
  return is_none ? 0 : size;
}

Json describe(const AgentCommand& found) {
  const RunningCommand& command = found.command;
  // Measured once, so the fields below agree. At 300,000 bytes, 262,144 are retained and the start
  // counts as truncated.
  const std::size_t bytes = size_of(command.output);
  return {{"agentSessionId", command.session_id},
          {"execSessionId", command.id},
          {"command", command.line},
          {"workdir", command.directory},
          {"remote", found.machine.has_value()},
          {"tty", false},
          {"terminalSize", nullptr},
          {"status", "running"},
          {"startedAt", command.started_at},
          {"retainedBytes", std::min(bytes, kMostOutput)},
          {"retainedLimitBytes", kMostOutput},
          {"truncatedFromStart", bytes > kMostOutput}};
}

Json list_commands(Call& call, const AgentCommands& commands) {
  const auto session =
      trimmed_text(first_member(call.params(), {"agentSessionId", "agent_session_id"}));
  JsonArray activities;
  for (const AgentCommand& it : commands.all()) {
    // Without a session in the request, the commands of all sessions are listed.
    if (!session || it.command.session_id == *session) activities.push_back(describe(it));
  }
  return {{"activities", std::move(activities)}};
}

// The last of what a command has written, and how much that is in all.
std::pair<std::string, std::size_t> end_of(const std::filesystem::path& output) {
  // The size is taken once and returned with the text. What the command writes after this isn't
  // counted, so the next read finds a larger size and sends it.
  const std::size_t size = size_of(output);
  std::string text(std::min(size, kMostOutput), '\0');
  // Leaves before the file is opened, which for a pipe could block or take data away.
  if (size == 0) return {text, size};
  std::ifstream file(output, std::ios::binary);
  // At 300,000 bytes the read starts at 37,856 and takes the last 262,144.
  file.seekg(static_cast<std::streamoff>(size - text.size()));
  file.read(text.data(), static_cast<std::streamsize>(text.size()));
  // Fewer bytes may arrive, if the file has shrunk or can't be opened. Without this the text would
  // end in zero bytes.
  text.resize(static_cast<std::size_t>(file.gcount()));
  return {std::move(text), size};
}

// Whoever has read all gets nothing more, and anybody else the end of it.
Json read_output(Call& call, const AgentCommands& commands) {
  const std::uint64_t id = execution_of(call);
  const auto found = commands.find(id);
  // An unknown id is no failure: the answer has the usual shape with an empty snapshot and the
  // status "pruned". Whether it was remote can only be repeated from the request.
  if (!found) {
    const std::int64_t now = unix_seconds();
    return {{"metadata",
             {{"execSessionId", id},
              {"command", ""},
              {"status", "pruned"},
              {"remote", first_boolean(call.params(), {"remote"}).value_or(false)},
              {"tty", false},
              {"terminalSize", nullptr},
              {"startedAt", now},
              {"endedAt", now},
              {"retainedBytes", 0},
              {"retainedLimitBytes", kMostOutput},
              {"truncatedFromStart", false}}},
            {"cursor", 0},
            {"reset", true},
            {"snapshot", ""},
            {"chunks", JsonArray()}};
  }
  const auto [text, size] = end_of(found->command.output);
  // Any difference counts, also a cursor beyond the size. A caller at 500 gets null while the size
  // is 500; at 620 it gets the whole retained end with `reset`, not just the 120 new bytes.
  const bool is_new = first_natural(call.params(), {"cursor"}).value_or(0) != size;
  return {{"metadata", describe(*found)},
          {"cursor", size},
          {"reset", is_new},
          {"snapshot", is_new ? Json(to_utf8(text)) : Json()},
          {"chunks", JsonArray()}};
}

void control(Call& call, const AgentCommands& commands) {
  const std::uint64_t id = execution_of(call);
  const std::string action = call.optional_deciding_text("action").value_or("interrupt");
  // Checked before the lookup, so a wrong action fails even when the command is already gone.
  if (action != "interrupt" && action != "kill") {
    throw Failure("Unsupported background command action: '" + action + "'");
  }
  const auto found = commands.find(id);
  // A command that has gone already is no error, and no event is sent for it.
  if (!found) return;
  found->end(action == "interrupt");
  const RunningCommand& command = found->command;
  const std::int64_t now = unix_seconds();
  // Sent right after the request to end, so the exit code is null and `ended_at` is the time of
  // this call.
  call.events().emit("backend-event-backgroundcommandlifecycle",
                     {{"agent_session_id", command.session_id},
                      {"exec_session_id", id},
                      {"command", command.line},
                      {"workdir", command.directory},
                      {"remote", found->machine.has_value()},
                      {"tty", false},
                      {"status", action == "kill" ? "killed" : "interrupted"},
                      {"exit_code", nullptr},
                      {"started_at", command.started_at},
                      {"ended_at", now},
                      {"timestamp", now}});
}

void add_background_command_commands(Router& router, const AgentCommands& commands) {
  router.add("list_background_command_activities",
             [=](Call& call) { return list_commands(call, commands); });
  router.add("read_background_command_output",
             [=](Call& call) { return read_output(call, commands); });
  router.add("send_background_command_input", [=](Call& call) -> Json {
    // Null for a command that isn't found. One that is found makes the call fail, so the caller
    // learns that its input went nowhere.
    if (!commands.find(execution_of(call))) return nullptr;
    throw Failure("This command reads nothing that is typed");
  });
  router.add("control_background_command", urgent(), [=](Call& call) -> Json {
    control(call, commands);
    return nullptr;
  });
}

}  // namespace

void add_tool_commands(Router& router, LiveSessions& sessions, const AgentCommands& commands) {
  router.add("get_all_tools_info",
             [](Call&) { return describe_tools([](const KernelTool&) { return true; }); });
  router.add("get_readonly_tools_info", [](Call&) { return describe_tools(is_read_only_tool); });
  router.add("get_tool_info", [](Call& call) {
    const std::string name = call.filled_text("toolName", "tool_name");
    // The name has to match exactly. Without a match the answer is null, not a failure.
    const Json found = describe_tools([&](const KernelTool& tool) { return tool.name() == name; });
    return found.array()->empty() ? Json() : found.array()->front();
  });
  add_background_command_commands(router, commands);
  // Holds the sessions by reference, so they have to outlive the router. The background handlers
  // each keep a copy of `commands` instead.
  router.add("cancel_tool", urgent(),
             [&](Call& call) { return cancel_tool(call, sessions.permissions()); });
}

}  // namespace brask
