// The commands around the server: to be one, to share one, and to ask one.
#pragma once

#include "search/commands/command_line.h"

namespace brask::search {

Command serve_command();
Command mcp_bridge_command();
Command daemon_commands();

}  // namespace brask::search
