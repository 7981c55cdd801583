// Commands by which the desktop application learns how the daemon is doing, and has
// it pass on what only the application can do: windows, the tray, notifications.
#pragma once

#include "base/rpc/router.h"
#include "settings/storage_roots.h"

namespace brask {

void add_shell_commands(Router& router, const StorageRoots& roots, const std::string& version);

}  // namespace brask
