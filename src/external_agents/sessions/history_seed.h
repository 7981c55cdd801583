// The conversation so far, told again to an agent that knows nothing of it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "sessions/records/dialog_turn.h"

namespace brask {

// The last turns as text, for the beginning of a prompt: what was said and, where a turn broke off,
// how far the agent had come. It has some 16,000 characters at most. Nothing when the turns say
// nothing.
std::optional<std::string> seeded_history(const std::vector<DialogTurnData>& turns);

}  // namespace brask
