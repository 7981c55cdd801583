// What a session is waiting for its user to say, for windows that have just opened.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// Questions as the application knows them, each with its "toolId".
struct OpenQuestions {
  JsonArray questions;
  std::uint64_t revision = 0;  // changes with them
};

// {"permissions", "sessionId", "userQuestions": {"questions", "revision"}}. A question that
// both ask is listed once, as the agent asks it. `permissions` has the same form as
// "userQuestions".
Json interaction_snapshot(std::string_view session_id, OpenQuestions of_agent,
                          OpenQuestions of_others, Json permissions);

}  // namespace brask
