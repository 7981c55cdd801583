// An unattended turn: one prompt that nobody waits for at a window, and what became of it. Workers,
// schedules and whatever else speaks to agents by itself goes this way.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "chat/live/conversation.h"

namespace brask {

// Returns when the turn has ended; a session that doesn't exist yet is made. One that takes longer
// than `limit` is cancelled, and has failed. When the caller is cancelled, the turn is as well, and
// has ended (or had ten seconds to do so) when this throws Cancelled. Throws Failure when the turn
// can't begin, and MachineUnreachable when that may change. `accepted` is called once the turn
// would survive a crash.
TurnResult run_unattended(const FindConversation& find, const std::string& session_id,
                          ConversationPrompt prompt,
                          std::optional<std::chrono::milliseconds> limit = std::nullopt,
                          const std::function<void()>& accepted = nullptr);

}  // namespace brask
