// All that waits for the user, whoever asks it: agents, ours and those of other programs, and MCP
// servers.
#pragma once

#include "base/rpc/router.h"
#include "daemon/services.h"
#include "external_agents/external_sessions.h"

namespace brask {

// Has "list_open_questions" give each with its id and the event that the application was told. A
// window that has just opened hears of all of them when it subscribes to permission requests. All
// have to outlive the router.
void add_open_questions(Router& router, Services& services, ExternalSessions& agents);

}  // namespace brask
