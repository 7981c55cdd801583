// DelegationSession: the session in which an assistant works on a delegation.
#pragma once

#include <optional>
#include <string>

#include "sessions/store/session_store.h"
#include "work/chief/records/delegations.h"

namespace brask {

struct DelegationSession {
  std::string id;
  std::optional<SessionMetadata> known;  // nothing for a new one
};
// Throws Failure when the user wants an old one, and none fits, or it is somebody else's.
DelegationSession choose_delegation_session(SessionStore& sessions, const SessionScope& scope,
                                            const DelegationRecord& delegation,
                                            const WorkerMandate& mandate);

}  // namespace brask
