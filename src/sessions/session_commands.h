// Commands that make, list, open, change and delete chat sessions.
#pragma once

#include "base/rpc/router.h"
#include "sessions/store/session_store.h"

namespace brask {

// `store` has to outlive the router.
void add_session_commands(Router& router, SessionStore& store);

}  // namespace brask
