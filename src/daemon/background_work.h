// BackgroundWork: agents that go on without anybody looking at them, and what is to be done.
#pragma once

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "work/items/item_ledger.h"
#include "work/jobs/background_jobs.h"
#include "work/schedules/scheduler.h"
#include "work/workers/own_work.h"
#include "work/workers/workers.h"

namespace brask {

struct BackgroundWork {
  explicit BackgroundWork(Services& services);

  void connect(Router& router, Lifecycle& lifecycle);
  // Removes what was to run by the clock, or by an event, in chats and for assistants that the user
  // has deleted.
  void end_schedules_of_deleted();
  // Ends what goes on for an assistant whom the user has just deleted.
  void dismiss(const std::string& assistant_root, const Router& router, const EventBus& events);
  // Ends what commands of these turns have left running on another machine, or all of the session
  // without any, and those of its helpers. Nobody waits for it: the machine may be off.
  void end_left_there(const std::string& connection, const std::string& session,
                      const SessionHold::Turns& turns, const std::vector<std::string>& helpers);

  ManagedWorktrees& worktrees;
  ReviewStore& reviews;
  ProjectFollowers& follow_project;
  const SshConnections& ssh;
  const WorkspaceStore& workspaces;
  SessionStore& sessions;
  const DaemonModelCatalog& models;
  TurnQueue& turn_queue;
  const EngineSessions engine;
  const ItemLedger items;
  BackgroundJobs jobs;
  CronJobs cron_jobs;
  Automations automations;
  Scheduler scheduler;
  const OwnWork own_work;
  Workers workers;
  Task<> cut_off_jobs;                   // tells their sessions
  Guarded<std::vector<Task<>>> endings;  // see end_left_there()
};

}  // namespace brask
