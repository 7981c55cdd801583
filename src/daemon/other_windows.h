// What the user's windows have to do with each other. Each has a daemon, and all work with the same
// data.
#pragma once

#include "base/rpc/event_bus.h"

namespace brask {

class Router;
struct Capabilities;
struct Lifecycle;
struct Services;

// Whether an event is about data that all windows show.
bool concerns_all_windows(const HostEvent& event);

// Lets each command reach the daemon that can carry it out. To be called when all commands are
// there.
void connect_other_daemons(Router& router, Lifecycle& lifecycle, Services& services,
                           Capabilities& capabilities);

}  // namespace brask
