// RemoteDispatchJobs: jobs that the user has sent to other machines. Each runs there on its own;
// this one prepares it, and asks how it is doing.
#pragma once

#include <string>

#include "base/rpc/event_bus.h"
#include "changes/worktrees/dispatch_worktrees.h"
#include "remote/dispatch/dispatch_host.h"
#include "remote/dispatch/dispatch_job_store.h"

namespace brask {

// For any number of tasks. Everything throws Failure.
class RemoteDispatchJobs {
 public:
  // All have to outlive it.
  RemoteDispatchJobs(DispatchJobStore& jobs, const DispatchWorktrees& worktrees,
                     const SshConnections& ssh, RelayBridge& relay, const EventBus& events)
      : jobs_(jobs), worktrees_(worktrees), ssh_(ssh), relay_(relay), events_(events) {}

  // Gives what the machine has confirmed. After a failure the same request goes on where it was.
  // Jobs of one id have to come one after the other.
  Json submit(const DispatchSubmitRequest& request);

  // Has the machine do something about a job, and takes over the state that it tells of.
  Json forward(const DispatchJob& job, const std::string& method, const Json& params);

  // Cancels a job that was prepared and never confirmed, since it may have arrived all the same.
  // Not while it is submitted.
  Json give_up(const std::string& job_id, const Json& params);

 private:
  DispatchHost find_host(const DispatchTarget& target, bool verify) const;
  DispatchJob prepare(const DispatchSubmitRequest& request, const DispatchHost& host,
                      std::uint64_t protocol_version);
  void take_state(const DispatchJob& job, const std::string& method, const Json& reply);
  // Its working tree here may go.
  void release(const DispatchJob& job) const;

  DispatchJobStore& jobs_;
  const DispatchWorktrees& worktrees_;
  const SshConnections& ssh_;
  RelayBridge& relay_;
  const EventBus events_;
};

// The application is told that a job has another state.
void announce_job(const EventBus& events, const std::string& job_id, const std::string& state);

}  // namespace brask
