// Carries host events from the bus to the desktop shell.
#pragma once

#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "daemon/line_output.h"

namespace brask {

// Writes every event as a line, those that are waiting already in one go. When
// `stop` turns true it writes what is left and returns. It also returns when the
// output fails: nobody reads any more.
void forward_events(LineOutput& output, EventBus::Receiver events, Watched<bool>& stop);

}  // namespace brask
