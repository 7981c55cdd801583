// roll_back: takes a chat back to the moment before one of its turns, with what its agents
// have done to the workspace since. Unlike a rewind it leaves alone what anybody else has changed.
#pragma once

#include "changes/rewind/session_rewind.h"

namespace brask {

// The scope says where the session works, as far as the caller knows. Gives what the application
// hears of it. Throws Failure when nothing has changed.
Json roll_back(RewindSessionToTurnRequest request, SessionScope scope, SessionStore& sessions,
               SessionRewind& rewind, const EventBus& events);

void add_rollback_command(Router& router, SessionStore& sessions, SessionRewind& rewind);

}  // namespace brask
