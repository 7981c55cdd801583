/*
 * Hands events to a broadcast created with a capacity of at least 32.
 */
#include "base/rpc/event_bus.h"

#include <algorithm>
#include <utility>

namespace brask {

EventBus::EventBus(std::size_t capacity) : events_(std::max<std::size_t>(capacity, 32)) {}

// Without receivers no event is built; the other overload sends without asking.
void EventBus::emit(std::string_view name, Json payload) const {
  if (events_.has_receivers()) emit({std::string(name), std::move(payload)});
}

void EventBus::emit(HostEvent event) const { events_.send(std::move(event)); }

bool EventBus::is_behind(std::size_t count) const { return events_.is_behind(count); }

EventBus::Receiver EventBus::subscribe() const { return events_.subscribe(); }

}  // namespace brask
