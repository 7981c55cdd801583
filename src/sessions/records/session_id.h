// Ids of sessions. An id also names the directory of its session, so one that came
// from outside has to be checked before it gets near a path.
#pragma once

#include <string>
#include <string_view>

#include "base/rpc/taking.h"

namespace brask {

// Throws Failure for an id that can't name a directory, or is kept for rooms.
void validate_session_id(std::string_view id);

// No other call, in whatever process, gives the same.
std::string new_session_id();

// Sessions of rooms: "collab_…".
bool is_collab_session_id(std::string_view id);

// The session with which the user steers the application itself: "ctrl-…".
bool is_control_session_id(std::string_view id);

// A session that an agent opened to get help with its own work.
bool is_subagent_session_id(std::string_view id);

// A session that the daemon opened for itself, which no user has asked for.
bool is_internal_session_id(std::string_view id);

// For commands that say something to a session, or set how it goes on.
inline constexpr Taking kTellsChat = tells("chat", {"sessionId", "session_id"});

}  // namespace brask
