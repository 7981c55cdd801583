// The tools with which cloud assistants work on what they were asked.
#pragma once

#include <string_view>

#include "rooms/assistants/tavel_bridge.h"

namespace brask {

// These tools as assistants see them, in the answer to "tools/list".
Json list_assistant_tools();

// Throws Failure, whose text is for the assistant.
Json call_assistant_tool(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         std::string_view tool, const Json& arguments);

}  // namespace brask
