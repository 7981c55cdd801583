// The conversation so far, told again to an agent that knows nothing of it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sessions/records/dialog_turn.h"

namespace brask {

// The last turns as text, for the beginning of a prompt: what was said and, where a turn broke off,
// how far the agent had come. It has some 16,000 characters at most. Nothing when the turns say
// nothing.
std::optional<std::string> seeded_history(const std::vector<DialogTurnData>& turns);

// Stands among the members of a stored turn until its prompt is sent, since the daemon may end
// before that.
inline constexpr const char* kYetToSend = "acpYetToSend";
// Whether the agent has never heard of a turn that is over.
bool is_unheard(const DialogTurnData& turn);

// What the user has said at last, and nobody has sent, for the beginning of his next prompt.
// Nothing when the agent has heard all, or when the next prompt says the same again.
std::optional<std::string> unheard_words(const std::vector<DialogTurnData>& turns,
                                         std::string_view next);

}  // namespace brask
