// What the application hears when sessions come, change and go.
#pragma once

#include "base/rpc/event_bus.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// "agentic://session-created", unless users don't get to see the session yet.
void emit_session_created(const EventBus& events, const SessionMetadata& session);

// "agentic://session-history-changed", for who shows the session, when no turn has ended there.
void emit_session_changed(const EventBus& events, const std::string& session_id);

// "agentic://session-deleted"
void emit_session_deleted(const EventBus& events, const std::string& session_id);

}  // namespace brask
