// The families of commands that the core services answer. Capabilities add their own.
#pragma once

#include "base/async/watched.h"
#include "base/rpc/router.h"
#include "daemon/services.h"

namespace brask {

inline constexpr auto kVersion = "1.2.0";

// Adds every family in its order. Turns `ending` true when a command ends the daemon.
void register_commands(Router& router, Watched<bool>& ending, Services& services);

}  // namespace brask
