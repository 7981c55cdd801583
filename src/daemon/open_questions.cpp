/*
 * Gathers what waits for the user's answer from four sources into one list, where each entry holds
 * an id, the name of an event and its payload. As an entry carries all that its event needs, a
 * client that subscribes late can be sent the same events from the list. Two existing commands are
 * wrapped: their own handler runs first, then the questions from other sources are added to its
 * answer or emitted beside it.
 */
#include "daemon/open_questions.h"

#include <set>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "chat/requests/session_questions.h"

namespace brask {

namespace {

JsonArray open_here(Services& services, ExternalSessions& agents) {
  JsonArray open;
  const auto add = [&](const Json& id, const std::string& event, Json payload) {
    open.push_back({{"id", id}, {"event", event}, {"payload", std::move(payload)}});
  };
  for (const auto& request : services.chats.permissions().pending()) {
    add(request.request_id, "permission://event",
        {{"event", "asked"}, {"request", request.to_flowchat_value()}});
  }
  // Questions are kept by session, so the counts serve here only to find the sessions to ask for.
  UserQuestions& questions = services.chats.questions();
  for (const auto& [session, count] : questions.counts()) {
    for (const PendingUserQuestion& question : questions.pending(session)) {
      add(question.tool_id, kQuestionEvent, told_question(question));
    }
  }
  // These were already told as events, so name and payload are taken over as they are. Only the
  // member with the id differs between the two sources.
  for (const HostEvent& told : agents.questions().told()) {
    add(told.payload["permissionId"], told.name, told.payload);
  }
  for (const HostEvent& told : services.mcp.interactions().told()) {
    add(told.payload["interactionId"], told.name, told.payload);
  }
  return open;
}

// A session with several questions comes out once, and a question that names no session is left
// out.
std::set<std::string> sessions_in(const std::vector<HostEvent>& questions) {
  std::set<std::string> sessions;
  for (const HostEvent& told : questions) {
    if (const auto session = told.payload["sessionId"].text()) sessions.emplace(*session);
  }
  return sessions;
}

Json waiting_with_others(Json waiting, const PermissionRequests& requests,
                         const McpInteractions& of_servers) {
  // Read before the sessions are gathered, so that a change in between can leave the revision
  // older than the list, but not newer.
  const std::uint64_t revision = requests.revision();
  for (const std::string& session : sessions_in(requests.told())) {
    waiting.array()->push_back({{"sessionId", session}, {"permissionsRevision", revision}});
  }
  // Other devices can't answer these, so there is no revision for them to follow.
  for (const std::string& session : sessions_in(of_servers.told())) {
    waiting.array()->push_back({{"sessionId", session}});
  }
  return waiting;
}

}  // namespace

void add_open_questions(Router& router, Services& services, ExternalSessions& agents) {
  constexpr const char* kList = "list_open_questions";
  router.add(kList, [&](Call&) -> Json { return open_here(services, agents); });
  router.wrap("list_waiting_sessions", [&](Call& call, const Handler& run) {
    return waiting_with_others(run(call), agents.questions(), services.mcp.interactions());
  });
  router.wrap("subscribe_permission_requests", [&](Call& call, const Handler& run) {
    Json answer = run(call);  // tells of the requests of our own agents here
    const auto session = first_text(call.params(), {"sessionId", "session_id"});
    // Goes through the router instead of calling open_here, so that whatever else wraps the list
    // is heard too. If it fails, the subscription still gets its own answer.
    const Reply all = router.dispatch(kList, JsonObject(), call.events());
    const auto* const open = std::get_if<Json>(&all);
    if (!open) return answer;
    for (const Json& question : elements(*open)) {
      const std::string id(question["id"].text().value_or(""));
      const Json& payload = question["payload"];
      // A permission request has its session one level down, under "request"; the other payloads
      // have it at the top.
      const Json& about = payload["request"].object() ? payload["request"] : payload;
      // Without a session in the call all questions are wanted. With one, a question that names no
      // session is not.
      const bool is_wanted = !session || about["sessionId"].text() == *session;
      // Requests of our own agents were told by the wrapped handler, so those that the permission
      // service knows by this id are passed over and not told twice.
      if (is_wanted && !services.chats.permissions().may_be_asked({id, "", true})) {
        call.events().emit(*question["event"].text(), payload);
      }
    }
    return answer;
  });
}

}  // namespace brask
