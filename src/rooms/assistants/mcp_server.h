// What cloud assistants ask the bridge, over MCP: about the tasks that they have, and to be woken.
#pragma once

#include <string_view>

#include "base/net/http_server.h"
#include "rooms/assistants/tavel_bridge.h"

namespace brask {

// Answers "/health", and "/tavel/SLUG/mcp" to who has the token of that assistant.
HttpAnswer serve_assistant(TavelBridge& bridge, const HttpCall& call);
// Whether it comes from an assistant, as far as its head tells.
bool is_from_assistant(TavelBridge& bridge, const HttpCall& call);

// The tools with which they work on what they were asked, as the answer to "tools/list" has them.
Json list_assistant_tools();
// Throws Failure, whose text is for the assistant.
Json call_assistant_tool(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         std::string_view tool, const Json& arguments);

// How they say where they want to be woken. That the place is theirs they have to show first. Both
// throw JsonRpcError.
Json subscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         const Json& params);
Json unsubscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                           const Json& params);

}  // namespace brask
