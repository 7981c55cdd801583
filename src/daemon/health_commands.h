// Commands that tell how the daemon is, and how much there is to it.
#pragma once

#include "base/rpc/router.h"
#include "daemon/background_work.h"

namespace brask {

// Both have to outlive the router. What can't be looked at counts as missing, never as a failure.
void add_health_commands(Router& router, const Services& services, const BackgroundWork& work);

}  // namespace brask
