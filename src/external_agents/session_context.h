// What the agent of another program is told before the first prompt of a chat: who it is here, how
// it works with others, what it does with long commands, and what is remembered.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "chat/live/assistant_context.h"
#include "external_agents/external_sessions.h"
#include "memory/memory_engine.h"

namespace brask {

// How an assistant works with the others.
using AssistantDuties = std::function<std::optional<std::string>(const AssistantContext&)>;

// Nothing for agents on other machines: what is known here stays here. What can't be read is left
// out. An agent that another one has sent has no duties. `text` are those who may hear the prompt.
std::optional<std::string> session_context(const WorkspaceStore& workspaces, MemoryEngine& memory,
                                           const SessionMetadata& session, const AgentPlace& place,
                                           const AgentPrompt& prompt, const AssistantDuties& duties,
                                           Hearers text);

}  // namespace brask
