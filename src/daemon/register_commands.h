// The one place that knows every family of commands.
#pragma once

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"

namespace brask {

inline constexpr auto kVersion = "1.2.0";

// Adds every family in its order, and what has to happen at the daemon's start and end.
void register_commands(Router& router, Lifecycle& lifecycle, Services& services);

}  // namespace brask
