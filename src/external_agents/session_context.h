// What the agent of another program is told before the first prompt of a chat: who it is here, and
// what is remembered.
#pragma once

#include <optional>
#include <string>

#include "external_agents/external_sessions.h"
#include "memory/memory_engine.h"

namespace brask {

// Nothing when there is nothing to tell, and for agents on other machines: what is known here stays
// here. What can't be read is left out.
std::optional<std::string> session_context(const WorkspaceStore& workspaces, MemoryEngine& memory,
                                           const SessionMetadata& session, const AgentPlace& place,
                                           const std::string& prompt);

}  // namespace brask
