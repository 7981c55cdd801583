// The turns of a chat as the engine's history tells them. The application stores what it has shown;
// where no window was open, only the engine knows what was said.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "sessions/records/dialog_turn.h"

namespace brask {

// Those of the branch on which the conversation goes on, in their order; their indices are their
// places in it. `session` is the engine's own directory of the session. A turn that is still going on
// comes as far as it has got, and is in progress. Compactions by hand are left out: EngineStory has
// them. Nothing where there is no history. Throws Failure when there is one that can't be read.
std::vector<DialogTurnData> read_engine_turns(const std::filesystem::path& session,
                                              const std::string& session_id);

}  // namespace brask
