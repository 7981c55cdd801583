// Commands that list stored sessions, search them, and report on them.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/rpc/router.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"

namespace brask {

// The turn that is going on in a session, if any.
using ActiveTurn = std::function<std::optional<std::string>(const std::string& session_id)>;

// The store and the usage have to outlive the router.
void add_session_catalog_commands(Router& router, SessionStore& store, SessionTurns& turns,
                                  TokenUsage& usage, ActiveTurn active_turn);

}  // namespace brask
