/*
 * Puts the questions of a session's tools to its user and turns the outcome into the tool's
 * response. DaemonUserInputPort::ask_user first checks that somebody is there, then hands the
 * items to the shared UserQuestions with a callback, through which tell_question emits the pending
 * question to the windows. cancel_questions works on that same UserQuestions from outside and
 * withdraws what a session still has open.
 */
#include "chat/requests/session_questions.h"

#include "agent/nobody_to_ask.h"

namespace brask {

// Both ids go out in two spellings, so a listener may read either one. Dropping one breaks whoever
// reads that form.
Json told_question(const PendingUserQuestion& question) {
  return {{"sessionId", question.session_id}, {"session_id", question.session_id},
          {"toolId", question.tool_id},       {"tool_id", question.tool_id},
          {"callId", question.call_id},       {"questions", question.questions}};
}

void tell_question(const EventBus& events, const PendingUserQuestion& question) {
  const std::string& id = question.tool_id;
  const Json payload = told_question(question);
  events.emit(kQuestionEvent, payload);
  events.emit("brask://kernel-user-question", payload);
  Json waiting = payload;  // in the form that events of the tools have, too
  waiting.set("type", "ToolAwaitingUserInput");
  waiting.set(
      "value",
      {{"tool_id", id}, {"session_id", question.session_id}, {"questions", question.questions}});
  // Built on a copy, so the two events above go out without `type` and `value`.
  events.emit("backend-event-toolawaitinguserinput", std::move(waiting));
}

UserQuestionResponse DaemonUserInputPort::ask_user(const std::string& call_id,
                                                   const std::vector<UserQuestionItem>& items) {
  if (is_alone_()) throw NobodyToAsk();
  const auto announce = [&](const PendingUserQuestion& question) {
    tell_question(events_, question);
  };
  // The call id serves as the tool id, by which cancel_questions names the question later.
  const auto outcome =
      questions_->ask({.tool_id = call_id, .session_id = session_id_, .questions = to_json(items)},
                      {}, kNever, announce);
  // An outcome that holds no Json counts as cancelled. Json that is no object gives a response
  // that isn't cancelled but has no answers.
  const auto* answers = std::get_if<Json>(&outcome);
  UserQuestionResponse response{.cancelled = !answers};
  if (answers && answers->object()) {
    for (const auto& [question, answer] : *answers->object()) {
      response.answers.emplace(std::string_view(question), answer);
    }
  }
  return response;
}

void cancel_questions(UserQuestions& questions, const std::string& session_id) {
  for (const auto& question : questions.pending(session_id)) {
    questions.cancel({question.tool_id, session_id, true});
  }
}

}  // namespace brask
