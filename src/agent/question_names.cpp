#include "agent/question_names.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text/fill_in.h"

namespace brask {

QuestionName QuestionNames::give(const std::string& session, const std::string& call) {
  const bool is_first = calls_.insert({session, call}).second;
  std::string id = call;
  for (int next = 2; !ids_.insert(id).second; ++next) {
    id = call + "#" + std::to_string(next);
  }
  calls_.insert({session, id});
  return {.id = id, .call = is_first ? call : id};
}

std::optional<std::string> find_question(const std::vector<OpenQuestion>& open,
                                         const AnsweredQuestion& answered) {
  std::vector<const OpenQuestion*> meant;
  for (const OpenQuestion& question : open) {
    if (!answered.session.empty() && !question.sessions.contains(answered.session)) continue;
    const bool has_id = question.name.id == answered.name;
    if (has_id && answered.is_id) return question.name.id;
    const bool counts_call = !answered.is_id || !answered.session.empty();
    if (has_id || (counts_call && question.name.call == answered.name)) meant.push_back(&question);
  }
  if (meant.size() > 1) {
    throw Failure(
        fill_in("Several questions are called '{}': name the 'requestId' of the one that "
                "is answered, or its 'sessionId'",
                answered.name));
  }
  return meant.empty() ? std::nullopt : std::optional(meant.front()->name.id);
}

}  // namespace brask
