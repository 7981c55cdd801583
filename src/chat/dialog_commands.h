// Commands with which the application holds conversations with agents. Each family stands in the
// file of its name: add_history_commands() in history_commands.cpp.
#pragma once

#include "base/rpc/router.h"

namespace brask {

class AgentCommands;
class Errands;
class FindConversation;
class LiveSessions;
class SessionStore;
class SessionTurns;

// What was said before is stopped as well, also when it has hardly arrived. Behind a prompt that
// takes long to arrive the stop goes on: that one has been noted by then.
inline constexpr Taking kStopsChat = urgent(types_into("chat", {"sessionId", "session_id"}));

// Starting, steering and stopping turns. The references have to outlive the router.
void add_dialog_commands(Router& router, LiveSessions& sessions, const FindConversation& find,
                         Errands& errands);

// Modes, and the history of a conversation with its branches. `store` has to outlive the router as
// well.
void add_history_commands(Router& router, LiveSessions& sessions, SessionStore& store);

// Showing the tools that agents have and the commands that they run, and ending one.
void add_tool_commands(Router& router, LiveSessions& sessions, const AgentCommands& commands);

// Answering what agents ask for: permissions and questions.
void add_interaction_commands(Router& router, LiveSessions& sessions);
// Whether an agent here waits for the answer that such a command brings, or may do so.
bool is_asked_here(const Json& request, LiveSessions& sessions);

// What a session, or one turn of it, may do without asking.
void add_permission_mode_commands(Router& router, LiveSessions& sessions,
                                  const FindConversation& find);

// Opening a session in a window, also in the middle of a turn, and keeping the window up to
// date. The references have to outlive the router.
void add_session_view_commands(Router& router, LiveSessions& sessions, const FindConversation& find,
                               SessionStore& store, SessionTurns& turns);

}  // namespace brask
