// The events of terminals.
#pragma once

#include <string_view>

#include "base/rpc/event_bus.h"

namespace brask {

// Tells the application, in its two ways: all as "terminal_event", and some under a name of
// their own too.
void emit_terminal_event(const EventBus& events, std::string_view type, Json payload);

}  // namespace brask
