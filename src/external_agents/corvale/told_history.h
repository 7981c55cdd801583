// tell_history: what was said and done in a session, told again to a client that opens it.
#pragma once

#include <vector>

#include "external_agents/corvale/session_updates.h"
#include "sessions/store/engine_turns.h"

namespace brask {

// Without what the agent itself has told its model.
void tell_history(const CorvaleClient& client, const std::vector<EngineTurn>& turns);

}  // namespace brask
