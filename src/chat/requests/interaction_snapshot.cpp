/*
 * Puts pending permission requests and user questions into JSON, for one session in full or for
 * all sessions as a short list. Each part carries the revision of its own source, since the two
 * count separately.
 */
#include "chat/requests/interaction_snapshot.h"

#include <set>

namespace brask {

Json interaction_snapshot(const DaemonPermissionBroker& permissions, UserQuestions& questions,
                          const std::string& session_id) {
  // Before the lists: who compares them later never takes an old list for a new one.
  const std::uint64_t of_permissions = permissions.revision().get();
  const std::uint64_t of_questions = questions.revision().get();
  return {
      {"sessionId", session_id},
      {"permissions",
       {{"requests", pending_permissions(permissions, session_id)}, {"revision", of_permissions}}},
      {"userQuestions",
       {{"questions", to_json(questions.pending(session_id))}, {"revision", of_questions}}}};
}

Json pending_permissions(const DaemonPermissionBroker& permissions, const std::string& session_id) {
  JsonArray values;
  for (const auto& request : permissions.pending(session_id)) {
    values.push_back(request.to_flowchat_value());
  }
  return values;
}

// The requests and questions themselves are left out; a reader fetches them with
// interaction_snapshot().
Json waiting_sessions(const DaemonPermissionBroker& permissions, UserQuestions& questions) {
  const std::uint64_t of_permissions = permissions.revision().get();
  const std::uint64_t of_questions = questions.revision().get();
  // Several requests of one session make one entry, and the set also sorts the sessions.
  std::set<std::string> asking;
  for (const auto& request : permissions.pending()) asking.insert(request.session_id);
  JsonArray waiting;
  for (const std::string& session : asking) {
    waiting.push_back({{"sessionId", session}, {"permissionsRevision", of_permissions}});
  }
  // A session that waits for both a permission and an answer stands in the list twice, each time
  // with a different revision key.
  for (const auto& [session, count] : questions.counts()) {
    waiting.push_back({{"sessionId", session}, {"userQuestionsRevision", of_questions}});
  }
  return waiting;
}

}  // namespace brask
