// How the metadata of a session follow its turns: counters, times, the latest turn and
// the title.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// Makes them anew from all turns, in their order. `now` is when the session was last active, unless
// it already says a later time.
void refresh_from_turns(SessionMetadata& session, const std::vector<DialogTurnData>& turns,
                        std::uint64_t now);

// The same when the user has taken back all turns but these.
void go_back_to(SessionMetadata& session, const std::vector<DialogTurnData>& kept,
                std::uint64_t now);

// Brings them up to date with one turn that was just written, and the one that it replaced, if any.
// False when that isn't enough to go by; all turns have to be read then.
bool refresh_from_turn(SessionMetadata& session, const std::filesystem::path& directory,
                       const DialogTurnData& turn, const DialogTurnData* replaced,
                       std::uint64_t now);

// Notes that the user hasn't seen yet how the latest turn has ended. For turns that the daemon
// itself stores: of all others the application knows whether he has. `before` is what was the
// latest turn before this one was stored. Does nothing when this one had ended already, or hasn't
// now, and for scheduled work that is to be quiet.
void mark_unread(SessionMetadata& session, const DialogTurnData& turn,
                 const std::optional<SessionLastTurn>& before);
// The application saves the end of that turn, so it has shown it. Takes the mark back, unless the
// application has said since whether the user has seen the turn.
void take_back_mark(SessionMetadata& session, const DialogTurnData& turn);
// The application says so now, whatever it says.
void forget_own_mark(SessionMetadata& session);

// The application tells a turn in other words than the `draft` did. A title made from that one
// goes.
void replace_title(SessionMetadata& session, const DialogTurnData& draft,
                   const DialogTurnData& turn);

}  // namespace brask
