// What the model of a Corvale session gets from an MCP server, one question at a time: nobody keeps
// a server running for it.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "extensions/mcp/server_entry.h"
#include "external_agents/client/acp_sessions.h"

namespace brask {

// By name. Those that can only be reached in ways we don't speak are left out.
using McpServers = std::map<std::string, McpServerEntry>;
McpServers read_mcp_servers(const std::vector<acp::McpServer>& servers);

// Both start the server, and end it again. They throw Failure with what the model should read.
JsonArray list_mcp_tools(const McpServerEntry& server);
Json call_mcp_tool(const McpServerEntry& server, const std::string& tool,
                   const JsonObject& arguments);

// The result of a call as text. Images and sounds become files in that directory, which is there.
std::string mcp_result_text(const Json& result, const std::filesystem::path& directory);

}  // namespace brask
