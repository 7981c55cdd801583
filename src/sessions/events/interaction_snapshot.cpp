/*
 * Merges two lists of open questions by "toolId" and wraps them with the permissions.
 */
#include "sessions/events/interaction_snapshot.h"

#include <algorithm>

namespace brask {

Json interaction_snapshot(std::string_view session_id, OpenQuestions of_agent,
                          OpenQuestions of_others, Json permissions) {
  JsonArray& questions = of_agent.questions;
  // Questions added here are compared with later ones too, so a repeat within of_others is also
  // dropped.
  for (Json& question : of_others.questions) {
    const Json& id = std::as_const(question)["toolId"];
    const bool known =
        std::ranges::any_of(questions, [&](const Json& listed) { return listed["toolId"] == id; });
    if (!known) questions.push_back(std::move(question));
  }
  // Revisions 3 and 4 give 7; while neither goes down, a rise in either changes the sum.
  return {
      {"sessionId", session_id},
      {"userQuestions",
       {{"questions", std::move(questions)}, {"revision", of_agent.revision + of_others.revision}}},
      {"permissions", std::move(permissions)}};
}

}  // namespace brask
