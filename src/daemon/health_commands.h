// Commands that tell how the daemon is, and how much there is to it.
#pragma once

#include "base/rpc/router.h"
#include "daemon/services.h"

namespace brask {

// `services` has to outlive the router. What can't be looked at counts as missing, never as a
// failure.
void add_health_commands(Router& router, Services& services);

}  // namespace brask
