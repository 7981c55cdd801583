#include "remote/host/host_commands.h"

#include <algorithm>
#include <span>

#include "base/json/elements.h"
#include "base/json/text_of.h"
#include "base/text/ascii.h"
#include "remote/host/peer_events.h"
#include "remote/host/waiting_sessions.h"

namespace brask {

namespace {

constexpr std::uint64_t kUsualSessions = 50;
constexpr std::uint64_t kMostSessions = 100;

const HostCommand* find_command(std::span<const HostCommand> commands, std::string_view name) {
  const auto found = std::ranges::find(commands, name, &HostCommand::name);
  return found == commands.end() ? nullptr : &*found;
}

// Runs a command of the daemon.
Json ask(const PeerCall& call, std::string_view command, const Json& arguments) {
  Reply reply = call.host.commands.dispatch(command, arguments, call.host.events);
  if (const auto* error = std::get_if<RpcError>(&reply)) throw Failure(error->message);
  return std::move(std::get<Json>(reply));
}

Json run(const PeerCall& call) { return ask(call, call.name, call.arguments); }

Json read_catalog(const PeerCall& call) { return ask(call, call.name, JsonObject()); }

bool is_always(const Json& answer) {
  const auto word = filled_deciding_text(answer, {"reply", "decision"});
  return word ? equal_ignoring_case(*word, "always") : answer["always"] == true;
}

// An answer may name the request or its call, and one in a batch answers more than it names.
bool is_answered(const Json& request, const Json& said, const Json& result) {
  const auto is_request = [&](const Json& id) { return id == request["requestId"]; };
  if (result.array()) return std::ranges::any_of(*result.array(), is_request);
  return is_request(result["requestId"]) ||
         (result["requestId"] == request["toolCallId"] &&
          request["sessionId"].text() == filled_deciding_text(said, {"sessionId", "session_id"}));
}

// Answers to what agents ask count only when somebody still waits for them.
Json answer_permission(const PeerCall& call) {
  const Json& said = request_in(call.arguments);
  const Json open =
      is_always(said) ? ask(call, "get_pending_permission_requests", JsonObject()) : Json();
  Json result = run(call);
  const bool is_taken =
      result.array() ? !result.array()->empty() : result["resolved"].boolean() == true;
  if (!is_taken) throw Failure("Permission reply was not accepted for a pending request");
  for (const Json& request : elements(open)) {
    if (!is_answered(request, said, result)) continue;
    call.host.deeds.note(call.device_id, {.session = std::string(*request["sessionId"].text()),
                                          .allowed = std::string(*request["toolName"].text())});
  }
  return result;
}

// Only those of a workspace that is open here.
Json list_sessions(const PeerCall& call) {
  const Json& wanted = request_in(call.arguments);
  const auto id = deciding_text(wanted, {"workspace_id", "workspaceId"});
  const auto path = deciding_text(wanted, {"workspace_path", "workspacePath"});
  const Json opened = ask(call, "get_opened_workspaces", JsonObject());
  std::optional<std::string> workspace;
  for (const Json& it : *opened.array()) {
    const bool is_it = id ? it["id"].text() == *id : path ? it["rootPath"].text() == *path : false;
    if (!is_it) continue;
    if (workspace) throw Failure("Ambiguous workspace; use its id");
    workspace = it["id"].text().value_or("");
  }
  if (!workspace) throw Failure("Session catalog requires an opened workspace");
  const std::uint64_t limit = wanted["limit"].natural().value_or(kUsualSessions);
  return ask(call, call.name,
             {{"request",
               {{"cursor", wanted["cursor"].text()},
                {"limit", std::clamp<std::uint64_t>(limit, 1, kMostSessions)},
                {"workspace_id", *workspace}}}});
}

Json subscribe_permissions(const PeerCall& call) {
  call.stream.read(call.device_id,
                   {.stream_id = std::string(kHostCatalog), .limit = 1, .subscribe = true});
  return nullptr;
}

Json describe_host(const PeerCall& call) {
  return {{"capabilities", {{"workspace_id_references_v1", true}}},
          {"device_id", call.host.device.get().device_id},
          {"host_type", "desktop"},
          {"host_ui_ready", true},
          {"ok", true},
          {"peer", true}};
}

// By "host_invoke".
constexpr HostCommand kInvocable[] = {
    {"respond_permission", answer_permission, kTakesEffect},
    {"respond_permission_batch", answer_permission, kTakesEffect},
    {"respond_to_permission_request", answer_permission, kTakesEffect},
    {"subscribe_permission_requests", subscribe_permissions},
    {"get_pending_permission_requests", run},
    {"list_pending_permission_requests", run},
    {"get_session_interaction_mailbox", run},
    {"get_session_interaction_snapshot", run},
    {"get_opened_workspaces", read_catalog},
    {"get_recent_workspaces", read_catalog},
    {"get_current_workspace", read_catalog},
    {"list_persisted_sessions_page", list_sessions},
    {"peer_mode_ping", describe_host},
    // Who controls us is of no consequence here.
    {"peer_control_attach",
     [](const PeerCall&) {
       return Json{{"attached", true}};
     }},
    {"peer_control_detach",
     [](const PeerCall&) {
       return Json{{"detached", true}};
     }},
};

Json invoke(const PeerCall& call) {
  const std::string_view name = *call.arguments["command"].text();
  try {
    const HostCommand* const found = find_command(kInvocable, name);
    if (!found) {
      throw Failure("Host command '" + std::string(name) +
                    "' is not supported over standalone daemon relay");
    }
    Json value = found->run({call.host, call.stream, call.device_id, name, call.arguments["args"]});
    return {{"ok", true}, {"resp", "host_invoke_result"}, {"value", std::move(value)}};
  } catch (const std::exception& error) {
    return {{"error", error.what()}, {"ok", false}, {"resp", "host_invoke_result"}};
  }
}

// Who looks in also hears which agents wait for the user, however much has happened since they have
// asked.
StreamPage read_page(const PeerCall& call, const StreamReadRequest& request) {
  StreamPage page = call.stream.read(call.device_id, request);
  if (request.stream_id != kHostCatalog || request.after || request.before) return page;
  bool lacks_any = false;
  for (const auto& [waiting, revision] : waiting_sessions(call.host)) {
    const bool is_told = std::ranges::any_of(page.events, [&](const HostStreamEvent& event) {
      return event.payload["sessionId"] == waiting.session && event.payload.find(waiting.what);
    });
    if (is_told) continue;
    call.stream.append(WaitingSession::kEvent, waiting.news(revision));
    lacks_any = true;
  }
  return lacks_any ? call.stream.read(call.device_id, request) : page;
}

Json read_stream(const PeerCall& call) {
  const auto request = from_json<StreamReadRequest>(call.arguments);
  if (request.stream_id != kHostCatalog && !request.stream_id.starts_with("terminal-")) {
    throw Failure("Session history is unavailable on this host");
  }
  Json page = to_json(read_page(call, request));
  page.set("resp", "stream_page");
  if (request.subscription_id) page.set("subscription_id", *request.subscription_id);
  return page;
}

Json unsubscribe_stream(const PeerCall& call) {
  const Json& stream = call.arguments["stream_id"];
  if (stream.text() == kHostCatalog) {
    call.stream.unsubscribe(call.device_id, text_of(call.arguments["subscription_id"]));
  }
  return {{"resp", "stream_unsubscribed"}, {"stream_id", stream}};
}

Json refuse_session_key(const PeerCall&) {
  throw Failure(
      "Relay-stored session history has been retired; session content is now read directly from "
      "the online host. Update the controlling app to continue.");
}

Json resolve_tool(const PeerCall& call) {
  const std::string tool(*call.arguments["tool_id"].text());
  if (!call.arguments["updated_input"].is_null()) {
    throw Failure("Editing tool input during native approval is not supported");
  }
  const Json answer =
      ask(call, call.name == "confirm_tool" ? "confirm_tool_execution" : "reject_tool_execution",
          {{"toolCallId", tool}, {"reason", call.arguments["reason"].text()}});
  if (answer["resolved"] != true) throw Failure("Permission request is no longer pending");
  return {{"action", call.name}, {"resp", "interaction_accepted"}, {"target_id", tool}};
}

Json hear_event(const PeerCall& call) {
  const std::string_view name = *call.arguments["event"].text();
  const HostCommand* const found = find_command(peer_events(), name);
  if (!found) return nullptr;  // others may have more to tell
  return found->run({call.host, call.stream, call.device_id, name, call.arguments["payload"]});
}

constexpr HostCommand kCommands[] = {{"read_stream", read_stream},
                                     {"unsubscribe_stream", unsubscribe_stream},
                                     {"get_session_key", refuse_session_key},
                                     {"confirm_tool", resolve_tool, kTakesEffect},
                                     {"reject_tool", resolve_tool, kTakesEffect},
                                     {"execute_on_device", execute_on_device, kTakesEffect},
                                     {"host_invoke", invoke},
                                     {"device_event", hear_event}};

}  // namespace

bool takes_effect(const RemoteCommand& command) {
  const HostCommand* const found =
      command.name == "host_invoke"    ? find_command(kInvocable, *command["command"].text())
      : command.name == "device_event" ? find_command(peer_events(), *command["event"].text())
                                       : find_command(kCommands, command.name);
  return found && found->takes_effect;
}

Json execute_host_command(const PeerHost& host, HostCatalogStream& stream,
                          const RemoteCommand& command, const std::string& device_id) {
  const HostCommand* const found = find_command(kCommands, command.name);
  if (!found) throw Failure("Unsupported remote command on standalone daemon host");
  return found->run({host, stream, device_id, command.name, command.members});
}

}  // namespace brask
