// Devices: the user's other machines, and this one among them; and jobs that he dispatches to any.
#pragma once

#include <optional>

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "relay/device_deeds.h"
#include "relay/device_record.h"
#include "remote/control/relay_bridge.h"
#include "remote/dispatch/dispatch_commands.h"

namespace brask {

// The order of the members matters: jobs_here and jobs_elsewhere work on jobs, so they are built
// after it and destroyed before it.
struct Devices {
  explicit Devices(Services& services)
      : services(services),
        device(services.roots.product_home_dir),
        deeds(services.roots.user_root),
        jobs(services.roots.user_root),
        job_worktrees(services.config, services.sessions),
        jobs_here(jobs, services.sessions, services.chats, services.errands, services.events) {}

  void connect(Router& router, Lifecycle& lifecycle);

  Services& services;
  const DeviceRecord device;
  DeviceDeeds deeds;
  // Empty until connect, because it needs the router. The commands and lifecycle steps dereference
  // it without a check, so they may only be registered once it is there. The same goes for
  // jobs_elsewhere, which in turn needs the relay.
  std::optional<RelayBridge> relay;
  DispatchJobStore jobs;
  const DispatchWorktrees job_worktrees;
  LocalDispatchJobs jobs_here;
  std::optional<RemoteDispatchJobs> jobs_elsewhere;
};

}  // namespace brask
