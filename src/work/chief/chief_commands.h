// The commands with which the application shows the Chief's work, and lets the user lead it.
#pragma once

#include "base/rpc/router.h"
#include "work/chief/chief_desk.h"

namespace brask {

// After the commands of the memories. The desk has to outlive the router.
void add_chief_commands(Router& router, const ChiefDesk& desk);

}  // namespace brask
