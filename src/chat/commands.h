// Commands with which the application holds conversations with agents. Each family stands in the
// file of its name: add_history_commands() in history_commands.cpp.
#pragma once

#include "base/rpc/router.h"

namespace brask {

struct Activity;
class AgentCommands;
class ConfigStore;
class Errands;
class FindConversation;
class LiveSessions;
class ModelPools;
class SessionStore;
class SessionTurns;
class TurnQueue;
class WorkspaceStore;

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

// Prompts that wait behind a running turn.
void add_queue_commands(Router& router, TurnQueue& turns, SessionStore& sessions);

// Which model, or pool of models, a session works with.
void add_model_target_commands(Router& router, ModelPools& pools, ConfigStore& settings,
                               LiveSessions& sessions);

// Checking and running tools outside of any conversation.
void add_direct_tool_commands(Router& router, const WorkspaceStore& workspaces, Activity& activity);

// "/init": lets the agent of a session write the AGENTS.md of its repository.
void add_init_commands(Router& router, LiveSessions& sessions, SessionStore& store,
                       SessionTurns& turns, const ConfigStore& config);

// The agents that take part in a code review, as the application presents them.
void add_review_team_commands(Router& router);

}  // namespace brask
