// The commands for chats that the agents of other programs answer in.
#pragma once

#include "base/rpc/router.h"
#include "chat/queues/errands.h"
#include "external_agents/external_sessions.h"

namespace brask {

void add_external_session_commands(Router& router, ExternalSessions& sessions, SessionStore& store,
                                   const Errands& errands);

}  // namespace brask
