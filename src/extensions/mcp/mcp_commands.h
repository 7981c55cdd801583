// The application's commands about the user's MCP servers.
#pragma once

#include "base/rpc/router.h"
#include "extensions/mcp/server_hub.h"

namespace brask {

// Which servers there are, and whether they run.
void add_mcp_server_commands(Router& router, McpConfig& config, McpHub& hub);
// What they offer, what they ask, and how to sign in.
void add_mcp_content_commands(Router& router, const McpConfig& config, McpHub& hub);
void add_mcp_login_commands(Router& router, McpConfig& config, const McpHub& hub);

// The id of the server that a request names.
std::string mcp_server_id(const Call& call);
// Throws Failure when the document has no such server.
const Json& mcp_server_entry(const Json& document, const std::string& id);

// The server as the application shows it.
Json describe_mcp_server(const std::string& id, const Json& entry, const McpHub& hub);

// Tells how a server stands that was described so.
void tell_mcp_status(const EventBus& events, const Json& server);
void tell_mcp_servers(const EventBus& events, std::string_view action,
                      const std::optional<std::string>& id, const Json& document);

}  // namespace brask
