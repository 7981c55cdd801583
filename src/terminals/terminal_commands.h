// The terminal commands of the application.
#pragma once

#include "base/rpc/router.h"
#include "terminals/terminals.h"

namespace brask {

void add_terminal_commands(Router& router, Terminals& terminals);

}  // namespace brask
