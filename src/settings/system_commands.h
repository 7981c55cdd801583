// Commands about the machine the daemon runs on.
#pragma once

#include "base/rpc/router.h"
#include "settings/storage_roots.h"

namespace brask {

void add_system_commands(Router& router, const StorageRoots& roots);

}  // namespace brask
