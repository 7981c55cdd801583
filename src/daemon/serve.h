// The daemon's life between its two streams.
#pragma once

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/line_output.h"

namespace brask {

// Starts what `lifecycle` names, announces that the daemon is ready, serves the
// requests that come from the descriptor `input`, and stops everything in order.
//
// False when something was stuck and had to be left behind: the process must then
// end without destroying what was passed here. The same holds when it throws what
// ended the serving early; everything else is stopped by then.
bool serve(int input, LineOutput& output, const Router& router, const EventBus& events,
           Lifecycle& lifecycle);

}  // namespace brask
