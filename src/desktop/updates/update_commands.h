// Commands for updates of the application.
#pragma once

#include "base/rpc/router.h"
#include "desktop/updates/app_updates.h"

namespace brask {

void add_app_update_commands(Router& router, AppUpdates& updates);

// The application replaces its own pages and tells how that went; the daemon remembers the latest
// of it and passes it on.
void add_frontend_update_commands(Router& router);

}  // namespace brask
