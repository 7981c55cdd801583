// The tie between a session and its counterpart in another program, whose agent answers there.
#pragma once

#include "sessions/records/session_metadata.h"

namespace brask {

// Cuts the tie. The next turn begins a new counterpart with the same model and the same depth of
// thought, and tells it what was said when there are turns. Sessions of our own engine stay as they
// are.
void begin_anew_with_external_agent(SessionMetadata& session, bool has_turns);

}  // namespace brask
