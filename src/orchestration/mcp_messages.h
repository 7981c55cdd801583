// answer_mcp: the Model Context Protocol, as far as a server speaks it that only has tools.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "orchestration/tool_host.h"

namespace brask {

// The answer to one message, as a line; nothing for those that want none. Tools that refuse answer
// with an error of JSON-RPC. Never throws but when it is cancelled.
std::optional<std::string> answer_mcp(const ToolHost& host, const ToolCaller& caller,
                                      std::string_view message);

}  // namespace brask
