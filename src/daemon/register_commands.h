// The one place that knows every family of commands.
#pragma once

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "settings/storage_roots.h"

namespace brask {

inline constexpr auto kVersion = "1.2.0";

// Builds the services that the families share, adds every family in its order,
// and what has to happen at the daemon's start and end.
void register_commands(Router& router, Lifecycle& lifecycle, const StorageRoots& roots);

}  // namespace brask
