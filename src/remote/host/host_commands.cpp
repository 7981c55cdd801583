#include "remote/host/host_commands.h"

#include <algorithm>

#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "remote/host/waiting_sessions.h"

namespace brask {

namespace {

constexpr std::uint64_t kUsualSessions = 50;
constexpr std::uint64_t kMostSessions = 100;

Json refusal(std::string_view message) { return {{"message", message}, {"resp", "error"}}; }

Json run(const PeerHost& host, std::string_view command, const Json& arguments) {
  Reply reply = host.commands.dispatch(command, arguments, host.events);
  if (const auto* error = std::get_if<RpcError>(&reply)) throw Failure(error->message);
  return std::move(std::get<Json>(reply));
}

// Answers to what agents ask count only when somebody still waits for them.
Json answer_permission(const PeerHost& host, std::string_view command, const Json& arguments) {
  Json result = run(host, command, arguments);
  const bool is_taken =
      result.array() ? !result.array()->empty() : result["resolved"].boolean() == true;
  if (!is_taken) throw Failure("Permission reply was not accepted for a pending request");
  return result;
}

// Only those of a workspace that is open here.
Json list_sessions(const PeerHost& host, std::string_view command, const Json& arguments) {
  const Json& wanted = request_in(arguments);
  const auto id = deciding_text(wanted, {"workspace_id", "workspaceId"});
  const auto path = deciding_text(wanted, {"workspace_path", "workspacePath"});
  const Json opened = run(host, "get_opened_workspaces", JsonObject());
  std::optional<std::string> workspace;
  for (const Json& it : *opened.array()) {
    const bool is_it = id ? it["id"].text() == *id : path ? it["rootPath"].text() == *path : false;
    if (!is_it) continue;
    if (workspace) throw Failure("Ambiguous workspace; use its id");
    workspace = it["id"].text().value_or("");
  }
  if (!workspace) throw Failure("Session catalog requires an opened workspace");
  const std::uint64_t limit = wanted["limit"].natural().value_or(kUsualSessions);
  return run(host, command,
             {{"request",
               {{"cursor", wanted["cursor"].text()},
                {"limit", std::clamp<std::uint64_t>(limit, 1, kMostSessions)},
                {"workspace_id", *workspace}}}});
}

Json read_catalog(const PeerHost& host, std::string_view command, const Json&) {
  return run(host, command, JsonObject());
}

Json describe_host(const PeerHost& host, std::string_view, const Json&) {
  return {{"capabilities", {{"workspace_id_references_v1", true}}},
          {"device_id", host.device.get().device_id},
          {"host_type", "desktop"},
          {"host_ui_ready", true},
          {"ok", true},
          {"peer", true}};
}

struct Invocable {
  std::string_view name;
  Json (*run)(const PeerHost& host, std::string_view command, const Json& arguments);
};
constexpr Invocable kInvocable[] = {
    {"respond_permission", answer_permission},
    {"respond_permission_batch", answer_permission},
    {"respond_to_permission_request", answer_permission},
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
     [](const auto&, auto, const auto&) {
       return Json{{"attached", true}};
     }},
    {"peer_control_detach",
     [](const auto&, auto, const auto&) {
       return Json{{"detached", true}};
     }},
};

const Invocable* find_invocable(std::string_view name) {
  const auto* found = std::ranges::find(kInvocable, name, &Invocable::name);
  return found == std::end(kInvocable) ? nullptr : found;
}

Json invoke(const PeerHost& host, HostCatalogStream& stream, const RemoteCommand& command,
            const std::string& device_id) {
  const std::string_view name = *command["command"].text();
  try {
    Json value;
    if (name == "subscribe_permission_requests") {
      stream.read(device_id,
                  {.stream_id = std::string(kHostCatalog), .limit = 1, .subscribe = true});
    } else {
      const Invocable* found = find_invocable(name);
      if (!found) {
        throw Failure("Host command '" + std::string(name) +
                      "' is not supported over standalone daemon relay");
      }
      value = found->run(host, name, command["args"]);
    }
    return {{"ok", true}, {"resp", "host_invoke_result"}, {"value", std::move(value)}};
  } catch (const std::exception& error) {
    return {{"error", error.what()}, {"ok", false}, {"resp", "host_invoke_result"}};
  }
}

// Who looks in also hears which agents wait for the user, however much has happened since they have
// asked.
StreamPage read_page(const PeerHost& host, HostCatalogStream& stream, const std::string& device_id,
                     const StreamReadRequest& request) {
  StreamPage page = stream.read(device_id, request);
  if (request.stream_id != kHostCatalog || request.after || request.before) return page;
  bool lacks_any = false;
  for (const WaitingSessions& waiting :
       {WaitingSessions::for_permission(host.chats), WaitingSessions::for_answers(host.chats)}) {
    for (const std::string& session : waiting.ids) {
      const bool is_told = std::ranges::any_of(page.events, [&](const HostStreamEvent& event) {
        return event.payload["sessionId"] == session && event.payload.find(waiting.what);
      });
      if (is_told) continue;
      stream.append(WaitingSessions::kEvent, waiting.news_of(session));
      lacks_any = true;
    }
  }
  return lacks_any ? stream.read(device_id, request) : page;
}

Json read_stream(const PeerHost& host, HostCatalogStream& stream, const RemoteCommand& command,
                 const std::string& device_id) {
  const auto request = from_json<StreamReadRequest>(command.members);
  if (request.stream_id != kHostCatalog && !request.stream_id.starts_with("terminal-")) {
    return refusal("Session history is unavailable on this host");
  }
  Json page = to_json(read_page(host, stream, device_id, request));
  page.set("resp", "stream_page");
  if (request.subscription_id) page.set("subscription_id", *request.subscription_id);
  return page;
}

Json resolve_tool(const PeerHost& host, const RemoteCommand& command) {
  const std::string tool(*command["tool_id"].text());
  const bool allows = command.name == "confirm_tool";
  if (!command["updated_input"].is_null()) {
    return refusal("Editing tool input during native approval is not supported");
  }
  if (!host.chats.permissions().resolve({tool},
                                        allows ? PermissionReply::once : PermissionReply::reject,
                                        command["reason"].text().value_or(""))) {
    return refusal("Permission request is no longer pending");
  }
  return {{"action", command.name}, {"resp", "interaction_accepted"}, {"target_id", tool}};
}

}  // namespace

Json execute_host_command(const PeerHost& host, HostCatalogStream& stream,
                          const RemoteCommand& command, const std::string& device_id) {
  try {
    if (command.name == "read_stream") return read_stream(host, stream, command, device_id);
    if (command.name == "unsubscribe_stream") {
      const auto subscription = command["subscription_id"].text();
      if (command["stream_id"].text() == kHostCatalog) {
        stream.unsubscribe(device_id,
                           subscription ? std::optional<std::string>(*subscription) : std::nullopt);
      }
      return {{"resp", "stream_unsubscribed"}, {"stream_id", command["stream_id"]}};
    }
    if (command.name == "get_session_key") {
      return refusal(
          "Relay-stored session history has been retired; session content is now read directly "
          "from the online host. Update the controlling app to continue.");
    }
    if (command.name == "confirm_tool" || command.name == "reject_tool") {
      return resolve_tool(host, command);
    }
    if (command.name == "host_invoke") return invoke(host, stream, command, device_id);
  } catch (const std::exception& error) {
    return refusal(error.what());
  }
  return refusal("Unsupported remote command on standalone daemon host");
}

bool answers_agent(const RemoteCommand& command) {
  if (command.name == "confirm_tool" || command.name == "reject_tool") return true;
  if (command.name != "host_invoke") return false;
  const Invocable* found = find_invocable(command["command"].text().value_or(""));
  return found && found->run == answer_permission;
}

}  // namespace brask
