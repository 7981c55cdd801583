// tell_history: what was said and done in a session, told again to a client that opens it.
#pragma once

#include <vector>

#include "external_agents/corvale/session_updates.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

// Without what the agent itself has told its model.
void tell_history(const CorvaleClient& client, const std::vector<DialogTurnData>& turns);

}  // namespace brask
