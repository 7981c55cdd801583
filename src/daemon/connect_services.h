// What the services do for each other, and what they do when the daemon starts and ends.
#pragma once

#include "daemon/lifecycle.h"
#include "daemon/services.h"

namespace brask {

// Before anything is asked of them. Both have to live until the last step of the end.
void connect_services(Lifecycle& lifecycle, Services& services);

}  // namespace brask
