// The commands with which users set up automations and try them.
#pragma once

#include "base/rpc/router.h"
#include "work/schedules/automations.h"

namespace brask {

// The automations have to outlive the router.
void add_automation_commands(Router& router, Automations& automations);

}  // namespace brask
