// make_room: for who tells more than people can read.
#pragma once

#include <chrono>
#include <cstddef>

#include "base/async/deadline.h"
#include "base/async/wait.h"
#include "base/rpc/event_bus.h"

namespace brask {

// Waits while a listener has more than `most` events still before it, so that those of others
// aren't lost. After half a second it's the listener's own fault.
inline void make_room(const EventBus& events, std::size_t most) {
  const Deadline enough = after(std::chrono::milliseconds(500));
  while (events.is_behind(most) && Clock::now() < enough) {
    sleep_for(std::chrono::microseconds(200));
  }
}

}  // namespace brask
