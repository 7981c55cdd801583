// Commands about the daemon itself.
#pragma once

#include <string>

#include "base/async/watched.h"
#include "base/rpc/router.h"

namespace brask {

// `ending` is what daemon_shutdown turns true.
void add_bootstrap_commands(Router& router, std::string version, Watched<bool>& ending);

}  // namespace brask
