#include "chat/requests/interaction_snapshot.h"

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

}  // namespace brask
