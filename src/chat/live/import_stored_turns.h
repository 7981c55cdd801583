// import_stored_turns: lets the engine go on with a chat that it hasn't held itself, from the
// turns that the application keeps.
#pragma once

#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "agent/history/session_entry.h"
#include "models/wire/model_call.h"
#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// Whether the engine has a history of the session. An empty file is none: a loss of power may have
// left it.
bool has_history(const EngineSession& engine_session);

// Writes the history of the engine, with what was said and done as text. `metadata` are those of
// the chat that the turns come from, which may be another one. Whole, or not at all: then it
// throws, and can be tried again. Does nothing when there is a history.
void import_stored_turns(const EngineSession& engine_session, const SessionMetadata& metadata,
                         const std::vector<DialogTurnData>& turns, SessionHeader header,
                         ProviderKind provider);

// The same for a model that is only asked something beside the chat.
WireItems conversation_in(const std::vector<DialogTurnData>& turns, ProviderKind provider);

// What the assistant has said and done in a round; blank when that's nothing.
std::string summarize_stored_round(const ModelRoundData& round);

}  // namespace brask
