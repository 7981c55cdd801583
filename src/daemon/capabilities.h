// The capabilities of the daemon: what stands on its core services. Each has a file of its own in
// this folder: a struct that is made from the `Services` (and capabilities above its own), holds
// what it consists of, and in `connect` adds its commands, and its steps at the start and the end.
#pragma once

#include "daemon/background_work.h"
#include "daemon/chief.h"
#include "daemon/desktop_services.h"
#include "daemon/devices.h"
#include "daemon/external_agents.h"
#include "daemon/phones.h"
#include "daemon/rooms.h"
#include "daemon/sparks.h"
#include "daemon/tool_server.h"
#include "external_agents/agents/agent_requirements.h"

namespace brask {

struct Capabilities {
  explicit Capabilities(Services& services)
      : external_agents(services),
        work(services),
        chief(services, work),
        desktop(services),
        devices(services),
        sparks(services, work.items),
        tool_server(services, work, chief, desktop, sparks, external_agents),
        rooms(services),
        phones(services) {}

  // In this order they start; they end the other way round.
  void connect(Router& router, Lifecycle& lifecycle) {
    work.workers.connect_agents(
        [this](const std::string& id) { return can_start_here(external_agents.clients, id); });
    chief.runs.connect_agents(
        [this](const std::string& id) { return external_agents.logins.can_work_here(id); });
    external_agents.connect(router, lifecycle);
    work.connect(router, lifecycle);
    chief.connect(router, lifecycle);
    desktop.connect(router, lifecycle);
    devices.connect(router, lifecycle);
    sparks.connect(router, lifecycle);
    rooms.connect(router, lifecycle);
    phones.connect(router, lifecycle);
    tool_server.connect(router, lifecycle);
  }

  ExternalAgentServices external_agents;
  BackgroundWork work;
  ChiefServices chief;
  DesktopServices desktop;
  Devices devices;
  SparkServices sparks;
  ToolServerServices tool_server;
  RoomServices rooms;
  Phones phones;
};

}  // namespace brask
