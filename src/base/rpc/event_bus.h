// EventBus: how any part of the daemon tells the outside what happened.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/async/broadcast.h"
#include "base/json/json.h"

namespace brask {

// What travels to the desktop shell and other listeners: an area, "://" and a
// topic, such as "config://changed", with whatever belongs to it.
struct HostEvent {
  std::string name;
  Json payload;
  bool is_heard = false;  // another daemon has told it, to all that there are
};

// Copies are handles on the same bus. Emitting never waits and never fails: an
// event that nobody listens for is lost, and a listener that falls too far
// behind loses the oldest ones and is told how many.
class EventBus {
 public:
  using Receiver = Broadcast<HostEvent>::Receiver;

  explicit EventBus(std::size_t capacity);  // at least 32

  void emit(std::string_view name, Json payload) const;
  void emit(HostEvent event) const;

  // Whether a listener has that many events still before it. Who sends more than people can
  // read waits for a moment then, so that the events of others aren't lost.
  bool is_behind(std::size_t count) const;

  // Hears everything emitted from now on.
  Receiver subscribe() const;

 private:
  Broadcast<HostEvent> events_;
};

}  // namespace brask
