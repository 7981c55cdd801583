// The commands with which the application shows background jobs and ends them.
#pragma once

#include "base/rpc/router.h"
#include "work/jobs/background_jobs.h"

namespace brask {

// The jobs have to outlive the router.
void add_job_commands(Router& router, BackgroundJobs& jobs);

}  // namespace brask
