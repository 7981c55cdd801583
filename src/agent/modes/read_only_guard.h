// Extensions that keep tools from running: those that change something in a mode that only reads,
// and those that the user has ruled out for a mode of his own.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Lets through what is known to change nothing that it mustn't. Whatever offers the tool: a server
// may call "memory_remember" "mcp_x_memory_remember".
std::shared_ptr<KernelExtension> read_only_guard(std::string mode_id);

// Any name of a tool will do. Without allowed tools all are but the blocked
// ones.
std::shared_ptr<KernelExtension> tool_filter(std::string mode_id, std::vector<std::string> allowed,
                                             std::vector<std::string> blocked);

// Of the tools of servers only those listed.
std::shared_ptr<KernelExtension> server_filter(std::string mode_id,
                                               std::vector<std::string> allowed);
bool is_server_tool(std::string_view name);

// "memory_search", "memory_remember" or "memory_forget" for a tool that is one of these, under
// whatever name a server offers it; else the name.
std::string_view canonical_tool(std::string_view name);

}  // namespace brask
