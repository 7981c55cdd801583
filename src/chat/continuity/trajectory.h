// The turns of a session as a flat list of steps, to find one's way in it.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rpc/router.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

class SessionTurns;

// The steps of one turn: what the user said, each request to the model, each call of a tool. Those
// that hold `query`, in lower case, say where.
JsonArray build_session_trajectory(const DialogTurnData& turn, std::uint64_t ordinal,
                                   std::string_view query);

// `turns` have to outlive the router.
void add_trajectory_commands(Router& router, SessionTurns& turns);

}  // namespace brask
