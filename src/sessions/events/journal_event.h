// What the application is told about a running turn, on its way into the journal.
#pragma once

#include <optional>
#include <string_view>

#include "sessions/events/session_event_journal.h"

namespace brask {

// The event that the application will hear of as `name` with `payload`. Nothing when the
// journal doesn't keep it: by its name, or because it lacks the ids of session and turn or
// something else that it needs.
std::optional<AgenticEvent> journal_event(std::string_view name, const Json& payload);

// For every event of a turn before it is sent: records it if the journal keeps it, and
// writes the cursor into the payload.
void record_and_attach(SessionEventJournal& journal, std::string_view name, Json& payload);

}  // namespace brask
