// The turns of a chat as the engine's history tells them. The application stores what it has shown;
// where no window was open, only the engine knows what was said.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "agent/turn/session_meta.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

class SessionTree;

struct EngineTurn : DialogTurnData {
  // How it has ended. Where the disk had no room for the engine's note, its last words tell that
  // they were an answer. Nothing for a turn that was interrupted.
  std::optional<TurnReceipt> receipt = {};
};

// The id by which the engine knows a stored turn. Very old versions gave none.
std::string engine_turn_id(const DialogTurnData& turn);

// Those of the branch on which the conversation goes on, in their order; their indices are their
// places in it. A turn that is still going on comes as far as it has got, and is in progress.
// Nothing where there is no history. Throws Failure when there is one that can't be read.
std::vector<EngineTurn> read_engine_turns(const EngineSession& session,
                                          const std::string& session_id);
// The same of a history in which no turn goes on. With `only`: the turn of that id, if it's there.
std::vector<EngineTurn> ended_engine_turns(const SessionTree& history, const EngineSession& session,
                                           const std::string& session_id,
                                           const std::optional<std::string>& only = {});
// The last turn of that branch in which anything was said or summed up; empty when there is none.
std::string last_turn_of(const SessionTree& history);
// Whether anything was in that turn.
bool knows_turn(const SessionTree& history, const std::string& turn_id);

// The last entry that the model is to see when these turns are gone. Nothing when it has seen
// none of them.
std::optional<std::string> leaf_before(const SessionTree& history,
                                       const std::set<std::string, std::less<>>& gone);
// Lets the conversation go on from there. What was counted of the context that the model had is no
// longer true; without it, it's counted anew.
void go_on_from(const std::string& leaf, const EngineSession& session);

// Adds to a turn of which only a part was stored what the engine tells of it.
void take_over(DialogTurnData& turn, const EngineTurn& told);

// Lets another session begin with all that the engine knows of this one up to the end of the latest
// of these turns that it has. No checkpoints come along: a working tree goes back with the session
// that has changed it. Writes nothing when the engine's conversation has none of them, or can't be
// read.
void copy_engine_history(const EngineSession& from, const EngineSession& to,
                         const std::vector<std::string>& last_turns);

}  // namespace brask
