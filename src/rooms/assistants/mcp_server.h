// What cloud assistants ask the bridge, over MCP.
#pragma once

#include "base/net/http_server.h"
#include "rooms/assistants/tavel_bridge.h"

namespace brask {

// Answers "/health", and "/tavel/SLUG/mcp" to who has the token of that assistant.
HttpAnswer serve_assistant(TavelBridge& bridge, const HttpCall& call);
// Whether it comes from an assistant, as far as its head tells.
bool is_from_assistant(TavelBridge& bridge, const HttpCall& call);

}  // namespace brask
