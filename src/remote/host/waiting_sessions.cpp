#include "remote/host/waiting_sessions.h"

namespace brask {

WaitingSessions WaitingSessions::for_permission(LiveSessions& chats) {
  DaemonPermissionBroker& permissions = chats.permissions();
  WaitingSessions waiting{"permissionsRevision", permissions.revision().get()};
  for (const auto& request : permissions.pending()) waiting.ids.insert(request.session_id);
  waiting.ids.erase("");
  return waiting;
}

WaitingSessions WaitingSessions::for_answers(LiveSessions& chats) {
  UserQuestions& questions = chats.questions();
  WaitingSessions waiting{"userQuestionsRevision", questions.revision().get()};
  for (const auto& [session, count] : questions.counts()) waiting.ids.insert(session);
  waiting.ids.erase("");
  return waiting;
}

}  // namespace brask
