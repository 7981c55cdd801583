// The commands about the daemon itself. Each family stands in the file of its name:
// add_health_commands() in health_commands.cpp.
#pragma once

#include <string>

#include "base/async/watched.h"
#include "base/rpc/router.h"

namespace brask {

struct BackgroundWork;
struct Services;

// `ending` is what daemon_shutdown turns true.
void add_bootstrap_commands(Router& router, std::string version, Watched<bool>& ending);
// How the daemon is, and how much there is to it. Both have to outlive the router. What can't be
// looked at counts as missing, never as a failure.
void add_health_commands(Router& router, const Services& services, const BackgroundWork& work);

}  // namespace brask
