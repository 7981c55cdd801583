// ChiefServices: one assistant that leads many workers.
#pragma once

#include "base/rpc/router.h"
#include "daemon/background_work.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "work/chief/supervisor.h"

namespace brask {

struct ChiefServices {
  ChiefServices(Services& services, BackgroundWork& work);

  void connect(Router& router, Lifecycle& lifecycle);

  ChiefStore store;
  ChiefMemory memory;
  ChiefCoordinator coordinator;
  ChiefRuns runs;
  const ChiefDesk desk;
  ChiefSupervisor supervisor;
};

}  // namespace brask
