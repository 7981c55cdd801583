/*
 * Lets the application answer what a running session asks: whether a tool may run, and questions
 * to the user. The handlers turn the many spellings of a request into an AnsweredQuestion and a
 * reply, and pass both to the permission broker or to the user questions, which belong to the
 * LiveSessions. Other commands list what is pending, replay it as events, or manage the grants of
 * a session. Words that make no sense either throw or resolve nothing, depending on the command.
 */
#include "base/json/certain_boolean.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "chat/commands.h"
#include "chat/kernel_requests.h"
#include "chat/live/live_sessions.h"
#include "chat/requests/interaction_snapshot.h"

namespace brask {

namespace {

// Empty stands for a request that names no session; the callers pass that on instead of failing.
std::string optional_session(const Json& request) {
  return first_text(request, {"sessionId", "session_id"}).value_or("");
}

// Nothing when the answer names none. The id of a question goes before that of its call.
std::optional<AnsweredQuestion> answered_question(const Json& request) {
  const std::string session = optional_session(request);
  if (const auto id = first_text(request, {"requestId", "request_id"}))
    return {{*id, session, true}};
  // These name the tool call and not the question, so the third member, set to true above, keeps
  // its default.
  const auto name =
      first_text(request, {"toolCallId", "tool_call_id", "callId", "call_id", "toolId", "tool_id"});
  return name ? std::optional(AnsweredQuestion{*name, session}) : std::nullopt;
}

// Both "success" and "resolved" carry the same value. `member` is the name under which the caller
// gets its id back, such as "toolId" for answers of the user.
Json answered(bool resolved, std::string_view member, const std::string& id) {
  return {{"success", resolved}, {"resolved", resolved}, {member, id}};
}

// A tool may run, or must not.
Json resolve_tool_call(Call& call, DaemonPermissionBroker& permissions, bool allow) {
  const Json& request = call.params();
  const auto question = answered_question(request);
  if (!question) throw Failure("Missing 'toolCallId' / 'callId' / 'requestId' parameter");
  // "remember" counts only when "always" gives no boolean: {"always":false,"remember":true} allows
  // the call once.
  const bool always =
      request["always"].boolean().value_or(request["remember"].boolean().value_or(false));
  // A refusal is checked first, so "always" has no effect on it.
  const auto reply = !allow   ? PermissionReply::reject
                     : always ? PermissionReply::always
                              : PermissionReply::once;
  const std::string reason = first_text(request, {"reason", "feedback"}).value_or("");
  return answered(permissions.resolve(*question, reply, reason), "requestId", question->name);
}

// Nothing for a word that nobody knows.
std::optional<PermissionReply> reply_of(const Json& request) {
  // The first of the two that is present decides alone. With {"reply":"hm","allow":true}, an
  // unknown word gives nothing, and "allow" is not consulted.
  for (const char* name : {"reply", "decision"}) {
    const Json* word = request.find(name);
    if (!word) continue;
    if (!word->text()) throw Failure("Invalid permission reply");
    return parse_permission_reply(*word->text());
  }
  for (const char* name : {"allow", "approved"}) {
    // Without a word the booleans decide: {"allow":true,"always":true} allows for good,
    // {"allow":true} once, and {"allow":false,"always":true} rejects.
    const auto allow = request[name].boolean();
    if (!allow) continue;
    if (!*allow) return PermissionReply::reject;
    return request["always"].boolean() == true ? PermissionReply::always : PermissionReply::once;
  }
  throw Failure("Missing 'reply' or 'allow' parameter");
}

// An answer that names a session badly must not reach another one's request.
std::string named_session(const Json& request) {
  for (const char* name : {"sessionId", "session_id"}) {
    const Json* session = request.find(name);
    // Only a request with neither member gets the empty name at the end. One that is there but
    // blank, or not text, throws.
    if (!session) continue;
    const std::string_view text = trim(session->text().value_or(""));
    if (text.empty()) throw Failure("Invalid 'sessionId'");
    return std::string(text);
  }
  return "";
}

Json respond(Call& call, DaemonPermissionBroker& permissions, bool batch) {
  const Json& request = call.params();
  auto question = answered_question(request);
  if (!question) throw Failure("Missing 'requestId' parameter");
  const auto reply = reply_of(request);
  const std::string reason = first_text(request, {"feedback", "reason"}).value_or("");
  // Replaces the session that answered_question() read, which is simply empty when no text was
  // found. Here a badly named session has to throw.
  question->session = named_session(request);
  if (!batch) {
    // An unknown word leaves the request open and is answered with "resolved": false.
    return answered(reply && permissions.resolve(*question, *reply, reason), "requestId",
                    question->name);
  }
  // The batch answers with the list of ids that the broker returns, which is empty for an unknown
  // word.
  const auto ids =
      reply ? permissions.resolve_batch(*question, *reply, reason) : std::vector<std::string>();
  return JsonArray(ids.begin(), ids.end());
}

Json submit_answers(Call& call, UserQuestions& questions) {
  const Json& request = call.params();
  const auto question = answered_question(request);
  if (!question) throw Failure("Missing 'toolId' parameter");
  const Json& answers = request["answers"];
  // A cancellation wins over answers sent along with it. Without answers, an empty object is
  // passed on, never null.
  const bool resolved =
      request["cancelled"].boolean() == true
          ? questions.cancel(*question)
          : questions.answer(*question, answers.is_null() ? Json(JsonObject()) : answers);
  return answered(resolved, "toolId", question->name);
}

std::string tool_of(const Json& request) {
  return first_text(request, {"toolName", "tool_name", "action", "tool"}).value_or("");
}
std::string pattern_of(const Json& request) {
  return first_text(request, {"resourcePattern", "resource_pattern", "pattern", "resource"})
      .value_or("");
}

}  // namespace

// The id alone doesn't tell whether it belongs to a permission or to a question, so both are
// asked. A request that names neither is not asked here.
bool is_asked_here(const Json& request, LiveSessions& sessions) {
  const auto question = answered_question(request);
  return question && (sessions.permissions().may_be_asked(*question) ||
                      sessions.questions().may_be_asked(*question));
}

void add_interaction_commands(Router& router, LiveSessions& sessions) {
  // The handlers capture these references and run after this function has returned. That works
  // because they refer to objects inside `sessions`, which must outlive the router's use; a local
  // copy would be gone.
  DaemonPermissionBroker& permissions = sessions.permissions();
  UserQuestions& questions = sessions.questions();

  router.add("confirm_tool_execution", urgent(),
             [&](Call& call) { return resolve_tool_call(call, permissions, true); });
  router.add("reject_tool_execution", urgent(),
             [&](Call& call) { return resolve_tool_call(call, permissions, false); });
  router.add("brask_kernel_resolve_permission", urgent(), [&](Call& call) -> Json {
    const auto request = call.read<KernelResolvePermissionRequest>();
    // The record folds "requestId" and "callId" into one member, so the parameters are read again
    // to keep the two apart. This command can allow a call once or reject it, but has no way to
    // allow it for good.
    return permissions.resolve(answered_question(call.params()).value_or(AnsweredQuestion()),
                               request.allow ? PermissionReply::once : PermissionReply::reject,
                               request.reason.value_or(""));
  });
  // Two names for one command; callers of either get the same handler.
  for (const char* name : {"respond_to_permission_request", "respond_permission"}) {
    router.add(name, urgent(), [&](Call& call) { return respond(call, permissions, false); });
  }
  router.add("respond_permission_batch", urgent(),
             [&](Call& call) { return respond(call, permissions, true); });
  for (const char* name : {"submit_user_answer", "submit_user_answers"}) {
    router.add(name, [&](Call& call) { return submit_answers(call, questions); });
  }

  // A question that is gone by now needs no more time.
  router.add("start_user_question_interaction", [&](Call& call) -> Json {
    const std::string session = call.deciding_text("sessionId", "session_id");
    questions.start_interaction({call.deciding_text("toolId", "tool_id"), session});
    return nullptr;
  });

  for (const char* name : {"get_pending_permission_requests", "list_pending_permission_requests"}) {
    router.add(name, [&](Call& call) {
      return pending_permissions(permissions, optional_session(call.params()));
    });
  }
  for (const char* name : {"get_session_interaction_snapshot", "get_session_interaction_mailbox"}) {
    router.add(name, [&](Call& call) {
      return interaction_snapshot(sessions.permissions(), sessions.questions(),
                                  call.filled_text("sessionId", "session_id"));
    });
  }
  router.add("list_waiting_sessions",
             [&](Call&) { return waiting_sessions(permissions, questions); });
  router.add("subscribe_permission_requests", [&](Call& call) -> Json {
    // What is pending goes out through the call's events, so the answer itself is null.
    permissions.replay(optional_session(call.params()), call.events());
    return nullptr;
  });

  constexpr Taking kSavesGrants = saves("grants", {"sessionId", "session_id"});
  router.add("grant_session_permission", kSavesGrants, [&](Call& call) {
    const Json& request = call.params();
    const std::string tool = tool_of(request);
    // What is left out widens the grant: a request with only a session gives tool "*", an empty
    // pattern and allow = true. Denying takes an explicit "allow": false.
    return to_json(permissions.grant(call.filled_text("sessionId", "session_id"),
                                     tool.empty() ? "*" : tool, pattern_of(request),
                                     certain_boolean(request, "allow").value_or(true)));
  });
  router.add("revoke_session_permission", kSavesGrants, [&](Call& call) -> Json {
    const Json& request = call.params();
    const std::string session = call.filled_text("sessionId", "session_id");
    // Missing members are passed as empty text. The answer tells how many grants went, which may
    // be zero.
    const std::size_t revoked =
        permissions.revoke(session, first_text(request, {"grantId", "grant_id", "id"}).value_or(""),
                           tool_of(request), pattern_of(request));
    return {{"sessionId", session}, {"revoked", revoked}};
  });
  router.add("list_session_permissions", [&](Call& call) -> Json {
    const std::string session = call.filled_text("sessionId", "session_id");
    const auto mode = permissions.session_mode(session);
    // A null mode means that the session has none set of its own.
    return {{"sessionId", session},
            {"mode", mode ? Json(to_word(*mode)) : Json()},
            {"grants", to_json(permissions.grants(session))}};
  });
}

}  // namespace brask
