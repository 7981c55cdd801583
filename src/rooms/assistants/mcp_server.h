// What cloud assistants ask the bridge, over MCP.
#pragma once

#include <string>

#include "base/failure.h"
#include "base/net/http_server.h"
#include "rooms/assistants/tavel_bridge.h"

namespace brask {

// Answers "/health", and "/tavel/SLUG/mcp" to who has the token of that assistant.
HttpAnswer serve_assistant(TavelBridge& bridge, const HttpCall& call);
// Whether it comes from an assistant, as far as its head tells.
bool is_from_assistant(TavelBridge& bridge, const HttpCall& call);

// Why a request got no result.
struct McpRefusal : Failure {
  McpRefusal(int code, const std::string& text) : Failure(text), code(code) {}
  const int code;
};

// Both throw McpRefusal.
Json subscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         const Json& params);
Json unsubscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                           const Json& params);

// Runs one of the tools of the catalogue. Throws Failure, whose text is for the assistant.
Json call_assistant_tool(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         std::string_view tool, const Json& arguments);

}  // namespace brask
