// branch_session: a chat that goes on from what was said in another.
#pragma once

#include <optional>
#include <string>

#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"

namespace brask {

// Up to the turn of that id, or all of it. The other stays as it is. Throws Failure; there is no
// new session then.
SessionMetadata branch_session(SessionStore& sessions, SessionTurns& turns,
                               const std::string& source_id, const SessionScope& scope,
                               const std::optional<std::string>& last_turn_id,
                               const EventBus& events);

}  // namespace brask
