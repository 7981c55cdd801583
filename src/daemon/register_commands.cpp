#include "daemon/register_commands.h"

#include "daemon/bootstrap_commands.h"


namespace brask {

void register_commands(Router& router, Lifecycle& lifecycle, const StorageRoots&) {
  add_bootstrap_commands(router, kVersion, lifecycle.ending);

}

}  // namespace brask
