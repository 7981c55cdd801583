// "dispatch_...": jobs that the user sends to this machine or another one.
#pragma once

#include "base/rpc/router.h"
#include "remote/dispatch/dispatch_job_files.h"
#include "remote/dispatch/dispatch_job_store.h"
#include "remote/dispatch/local_dispatch_jobs.h"
#include "remote/dispatch/remote_dispatch_jobs.h"
#include "sessions/usage/token_usage.h"

namespace brask {

struct DispatchPlaces {
  DispatchJobStore& jobs;
  LocalDispatchJobs& local;
  RemoteDispatchJobs& remote;
  const SshConnections& ssh;
  RelayBridge& relay;
  TokenUsage& usage;
};

// All of it has to outlive the router.
void add_dispatch_commands(Router& router, const DispatchPlaces& places);

}  // namespace brask
