// Ends the daemon when the desktop shell that started it is gone.
#pragma once

#include <cstdint>
#include <optional>

#include "base/async/watched.h"
#include "base/rpc/event_bus.h"

namespace brask {

// The process named by BRASK_PARENT_PID, if that is a sensible one.
std::optional<std::uint32_t> watched_parent();

// Looks every two seconds. When the parent is gone it says so, on standard error
// and with an event, and turns `ending` true. Returns when `ending` is true.
void watch_parent(std::uint32_t parent, const EventBus& events, Watched<bool>& ending);

}  // namespace brask
