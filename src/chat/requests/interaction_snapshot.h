// What a session is waiting for its user to say, for windows that have just opened.
#pragma once

#include <string>

#include "agent/user_questions.h"
#include "chat/requests/permission_broker.h"

namespace brask {

// {"permissions": {"requests", "revision"}, "sessionId", "userQuestions": {"questions",
// "revision"}}. The revisions change with what stands beside them.
Json interaction_snapshot(const DaemonPermissionBroker& permissions, UserQuestions& questions,
                          const std::string& session_id);

// The requests of one session or, when it is blank, of all.
Json pending_permissions(const DaemonPermissionBroker& permissions, const std::string& session_id);

// Where agents wait for the user, as his other devices hear of it: a session with the revision of
// what it asks.
Json waiting_sessions(const DaemonPermissionBroker& permissions, UserQuestions& questions);

}  // namespace brask
