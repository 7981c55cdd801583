// How the metadata of a session follow its turns: counters, times, the latest turn and
// the title.
#pragma once

#include <filesystem>
#include <vector>

#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// From all turns, in their order. `now` is when the session was last active, unless it
// already says a later time.
void refresh_from_turns(SessionMetadata& session, const std::vector<DialogTurnData>& turns,
                        std::uint64_t now);

// From one turn that was just written, and the one that it replaced, if any. False when
// that isn't enough to go by; all turns have to be read then.
bool refresh_from_turn(SessionMetadata& session, const std::filesystem::path& directory,
                       const DialogTurnData& turn, const DialogTurnData* replaced,
                       std::uint64_t now);

}  // namespace brask
