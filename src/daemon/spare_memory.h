// What much work has left free in this process goes back to the system.
#pragma once

#include "daemon/line_output.h"

namespace brask {

// Looks some seconds after each time that anything was told, and never wakes an idle daemon. Until
// it's cancelled, or the other side of `output` is gone.
void give_back_memory(const LineOutput& output);

}  // namespace brask
