// What is special about Antigravity's agent: its version, its arguments, and that it must use the
// keys of its own account only.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/process/command.h"
#include "external_agents/agents/client_configs.h"
#include "external_agents/client/acp_sessions.h"
#include "ssh/command_target.h"

namespace brask {

// Whether a client is Antigravity's, by its id or the program that it starts.
bool is_antigravity(std::string_view client_id, std::string_view command);

// The arguments of the agent's program. Throws AgentFailure when the user has put something among
// them that has to stand elsewhere.
std::vector<std::string> antigravity_arguments(const AcpClientConfig& config);

// Variables that would let it use another account.
inline constexpr std::array<std::string_view, 2> kGoogleKeys = {"GEMINI_API_KEY", "GOOGLE_API_KEY"};
bool is_google_key(std::string_view variable);
// The agent gets none of these, neither those that the user has set for it nor our own.
void drop_google_keys(Command& command);
// For a run that isn't a chat: without those keys, and the agent neither updates itself nor opens a
// browser. It tells the address where the user has to go.
void run_beside_chats(Command& command);

// What that version can do. Throws Failure when it's too old, or none.
Json antigravity_capabilities(std::string_view version);

// What the options of its sessions say besides, by its answer to "initialize". `directory` is where
// the agent works. Throws AgentFailure when it's another agent, or too old.
JsonObject greet_antigravity(const acp::InitializeResponse& answer, const AcpClientConfig& config,
                             const CommandTarget& machine, const std::string& directory);

}  // namespace brask
