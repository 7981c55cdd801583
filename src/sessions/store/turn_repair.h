// How a turn ends that says for ever that it is in progress: its daemon has died in the middle.
#pragma once

#include <optional>

#include "agent/engine_session.h"
#include "agent/turn/session_meta.h"
#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// Whether the turn has ended and says how.
bool is_settled(const DialogTurnData& turn);

// Whether the agent of another program runs the turn, and keeps a history of its own.
bool is_external_turn(const DialogTurnData& turn);

// Ends a turn as the engine's receipt says, and everything in it that seems to be going
// on. Without a receipt, or with one that isn't understood, it was interrupted.
void settle_interrupted_turn(DialogTurnData& turn, const std::optional<TurnReceipt>& receipt);

// The same for the turn of another program's agent: no engine knows how that has gone on.
void interrupt_external_turn(DialogTurnData& turn);

// Brings what a session's metadata say of its last turn in line with a turn that has
// ended. False when they do already, or mean another turn.
bool settle_last_turn(SessionMetadata& session, const DialogTurnData& turn);

}  // namespace brask
