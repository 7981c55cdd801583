// BackgroundWork: agents that go on without anybody looking at them, and what is to be done.
#pragma once

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "work/items/item_ledger.h"
#include "work/jobs/background_jobs.h"
#include "work/schedules/scheduler.h"
#include "work/workers/workers.h"

namespace brask {

struct BackgroundWork {
  explicit BackgroundWork(Services& services);

  void connect(Router& router, Lifecycle& lifecycle);

  ManagedWorktrees& worktrees;
  ReviewStore& reviews;
  ProjectFollowers& follow_project;
  const ItemLedger items;
  BackgroundJobs jobs;
  CronJobs cron_jobs;
  Automations automations;
  Scheduler scheduler;
  Workers workers;
  Task<> cut_off_jobs;  // tells their sessions
};

}  // namespace brask
