// "/init": lets the agent of a session write the AGENTS.md of its repository.
#pragma once

#include "base/rpc/router.h"

namespace brask {

class ConfigStore;
class LiveSessions;
class SessionStore;
class SessionTurns;

// All have to outlive the router.
void add_init_commands(Router& router, LiveSessions& sessions, SessionStore& store,
                       SessionTurns& turns, const ConfigStore& config);

}  // namespace brask
