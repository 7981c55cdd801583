// The commands by which the user has work done in the background.
#pragma once

#include "base/rpc/router.h"
#include "work/workers/workers.h"

namespace brask {

// The workers have to outlive the router.
void add_worker_commands(Router& router, Workers& workers);

}  // namespace brask
