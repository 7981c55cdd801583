/*
 * Shows an agent's question as a card of the running turn and waits for the first of three things:
 * the turn is cancelled, it ends, or the asking is over. The asking runs in a task of its own,
 * while changes of the card are sent as errands to the turn, where they get its TurnStream. The
 * caller gets the answers in the agent's form, and the card gets them as the user gave them.
 */
#include "external_agents/turns/turn_question.h"

#include <variant>

#include "base/async/task.h"
#include "base/crypto/random.h"
#include "base/rpc/json_rpc.h"
#include "chat/requests/session_questions.h"
#include "external_agents/turns/turn_stream.h"

namespace brask {

std::optional<JsonObject> ask_in_turn(const AgentQuestion& question, const std::string& session_id,
                                      const Watched<std::shared_ptr<RunningTurn>>& turn,
                                      UserQuestions& questions, const EventBus& events) {
  const std::shared_ptr<RunningTurn> running = turn.get();
  if (!running) {
    throw JsonRpcError(JsonRpcError::kInvalidParams, "Invalid params",
                       "Antigravity requires explicit user input. Open this session on an "
                       "interactive Brask surface.");
  }
  // Its card is there before the question is.
  std::string id;
  const auto announce = [&](const PendingUserQuestion& asked) {
    id = asked.tool_id;
    // The errand holds copies, since it may run after this function has returned. Card and
    // question share one errand, which keeps their order.
    running->errands.send([asked, events](TurnStream& stream) {
      stream.take(acp::ToolCall{.id = asked.tool_id,
                                .title = "AskUserQuestion",
                                .raw_input = Json{{"questions", asked.questions}}});
      tell_question(events, asked);
    });
  };
  const auto end_card = [&](acp::ToolStatus status, const Json& result) {
    running->errands.send(
        [update = acp::ToolCallUpdate{.id = id, .status = status, .raw_output = result}](
            TurnStream& stream) { stream.take(update); });
  };
  Task<UserQuestions::Outcome> asking = spawn([&] {
    return questions.ask({.tool_id = "acp_question_" + new_uuid(),
                          .session_id = session_id,
                          .dialog_turn_id = running->id,
                          .questions = question.shown()},
                         {}, running->last_answer(), announce);
  });
  const auto has_ended = [&](const auto& now) { return now != running; };
  // The index follows the order of the arguments: 0 is cancelled, 1 is another turn or none in
  // place of this one, 2 is an outcome to join.
  const auto won = wait_any(running->cancelled().until(true), turn.until(has_ended), asking.end());
  if (won.index() != 2) return std::nullopt;
  const UserQuestions::Outcome outcome = asking.join();
  const Json* const given = std::get_if<Json>(&outcome);
  if (!given) {
    end_card(acp::ToolStatus::failed, "The user gave no answer");
    return std::nullopt;
  }
  try {
    // Comes before the card is completed: answers that don't fit throw here, and the card then
    // fails with the data of the error.
    JsonObject answers = question.answers(*given);
    end_card(acp::ToolStatus::completed, {{"status", "answered"}, {"answers", *given}});
    return answers;
  } catch (const JsonRpcError& error) {
    end_card(acp::ToolStatus::failed, error.data.value_or(Json()));
    throw;
  }
}

}  // namespace brask
