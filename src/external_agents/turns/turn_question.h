// What an agent asks the user while it works.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "agent/user_questions.h"
#include "base/rpc/event_bus.h"
#include "external_agents/client/agent_question.h"
#include "external_agents/turns/running_turn.h"

namespace brask {

// The answers, as AgentQuestion gives them; nothing when the user gives none, or `turn` ends or is
// cancelled before. Throws JsonRpcError, for the agent, when no turn runs or the answers don't fit.
std::optional<JsonObject> ask_in_turn(const AgentQuestion& question, const std::string& session_id,
                                      const Watched<std::shared_ptr<RunningTurn>>& turn,
                                      UserQuestions& questions, const EventBus& events);

}  // namespace brask
