// The tools with which agents start commands that take long, and look after them.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "work/jobs/background_jobs.h"

namespace brask {

// Gives a session these tools, and tells its agent when to use them. A mode that only reads can't
// start or stop anything, and a session on another machine has none of them. The jobs have to
// outlive it.
std::shared_ptr<KernelExtension> job_tools(BackgroundJobs& jobs);

}  // namespace brask
