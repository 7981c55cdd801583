// ToolServerServices: the daemon's tools for agents, ours and those of other programs.
#pragma once

#include "base/rpc/router.h"
#include "daemon/background_work.h"
#include "daemon/chief.h"
#include "daemon/desktop_services.h"
#include "daemon/external_agents.h"
#include "daemon/lifecycle.h"
#include "daemon/sparks.h"
#include "orchestration/tool_server.h"

namespace brask {

// What agents can call: those of other programs, and the sessions of our own engine.
struct AgentTools {
  ToolHost for_others;
  ToolHost for_sessions;
};

struct ToolServerServices {
  ToolServerServices(Services& services, BackgroundWork& work, ChiefServices& chief,
                     DesktopServices& desktop, SparkServices& sparks,
                     ExternalAgentServices& external_agents);

  void connect(Router& router, Lifecycle& lifecycle);

  const AgentTools tools;
  ToolServer server;
};

}  // namespace brask
