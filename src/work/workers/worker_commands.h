// The commands by which the user has work done in the background.
#pragma once

#include <functional>

#include "base/rpc/router.h"
#include "work/workers/workers.h"

namespace brask {

// Whether what such a worker says is meant for a model on this machine.
using IsForHere = std::function<bool(const WorkerStartRequest& request)>;

// The workers have to outlive the router.
void add_worker_commands(Router& router, Workers& workers, IsForHere is_for_here);

}  // namespace brask
