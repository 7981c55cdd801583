#include "daemon/register_commands.h"

#include "daemon/bootstrap_commands.h"
#include "settings/system_commands.h"

namespace brask {

void register_commands(Router& router, Lifecycle& lifecycle, const StorageRoots& roots) {
  add_bootstrap_commands(router, kVersion, lifecycle.ending);
  add_system_commands(router, roots);
}

}  // namespace brask
