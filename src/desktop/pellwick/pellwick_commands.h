// Commands for what drives browsers for agents.
#pragma once

#include "base/rpc/router.h"
#include "desktop/pellwick/pellwick.h"

namespace brask {

void add_pellwick_commands(Router& router, Pellwick& pellwick);

}  // namespace brask
