// The commands with which the application shows the tool server, and tells other agents of it.
#pragma once

#include "base/rpc/router.h"
#include "orchestration/tool_server.h"

namespace brask {

// The server has to outlive the router.
void add_orchestration_commands(Router& router, const ToolServer& server);

}  // namespace brask
