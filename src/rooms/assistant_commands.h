// Commands about the cloud assistants that take part in rooms.
#pragma once

#include "base/rpc/router.h"
#include "rooms/collaboration.h"

namespace brask {

// It has to outlive the router.
void add_assistant_commands(Router& router, Collaboration& collaboration);

}  // namespace brask
