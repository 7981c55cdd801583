// The tie between a session and its counterpart in another program, whose agent answers there.
#pragma once

#include <optional>
#include <string_view>

#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// Cuts the tie. The next turn begins a new counterpart with the same model and the same depth of
// thought, and tells it what was said when there are turns. Sessions of our own engine stay as they
// are.
void begin_anew_with_external_agent(SessionMetadata& session, bool has_turns);

// Why a turn has ended that its agent has never heard of.
inline constexpr std::string_view kNotSent = "acp_not_sent";
// Why a turn has ended whose daemon died in the middle of it.
inline constexpr std::string_view kCutShort = "interrupted_by_restart";

// Whether the agent has said something at last, and not only used tools.
bool has_final_text(const DialogTurnData& turn);

// The turn that has yet to get its place among the others, as it is when its daemon is gone: it has
// failed. Nothing when there is none, or it can't be read.
std::optional<DialogTurnData> unsent_turn(const SessionMetadata& session);

}  // namespace brask
