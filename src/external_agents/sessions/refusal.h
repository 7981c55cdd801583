// What an agent answers instead of doing what it was asked.
#pragma once

#include <string>
#include <vector>

#include "base/rpc/json_rpc.h"
#include "external_agents/client/acp_sessions.h"

namespace brask {

// Throws AgentFailure; or AiFailure when the user has to sign in first, with what the agent has
// said of how he does that.
[[noreturn]] void throw_refusal(const JsonRpcError& error, const std::string& client_id,
                                const std::vector<acp::AuthMethod>& sign_ins);

}  // namespace brask
