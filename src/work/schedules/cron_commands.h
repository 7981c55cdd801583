// The commands with which users have prompts sent by the clock.
#pragma once

#include "base/rpc/router.h"
#include "work/schedules/cron_jobs.h"

namespace brask {

// The jobs have to outlive the router.
void add_cron_commands(Router& router, CronJobs& jobs);

}  // namespace brask
