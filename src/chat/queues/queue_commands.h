// Commands for prompts that wait behind a running turn.
#pragma once

#include "base/rpc/router.h"
#include "chat/queues/turn_queue.h"
#include "sessions/store/session_store.h"

namespace brask {

// All have to outlive the router.
void add_queue_commands(Router& router, TurnQueue& turns, SessionStore& sessions);

}  // namespace brask
