// The tools with which agents search, remember and forget.
#pragma once

#include <functional>
#include <vector>

#include "agent/turn/tool_set.h"
#include "memory/memory_engine.h"

namespace brask {

// Models and other agents write arguments in several ways. Brings those that can be understood into
// the one form, for whoever checks them before the call.
void complete_memory_arguments(std::string_view tool, Json& arguments);

// What a call changes, with the words that all later chats may hear, or won't hear any more.
std::vector<PermissionIntent> memory_intents(const MemoryView& memory, std::string_view tool,
                                             Json arguments);

// What a call of "memory_search" asks for, however that is written. Throws Failure.
MemorySearchRequest read_memory_search(Json arguments);

// Runs one of them: "memory_search", "memory_remember" or "memory_forget", however the arguments
// are written. Throws Failure.
Json call_memory_tool(const MemoryView& memory, std::string_view tool, Json arguments);

// All three for agents of ours, as deferred tools. `memory` gives the memories of the session that
// calls.
std::vector<ToolSet::Tool> memory_tools(std::function<MemoryView(const EngineSettings&)> memory);

}  // namespace brask
