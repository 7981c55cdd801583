#include "base/async/fair_mutex.h"

#include <algorithm>
#include <memory>

namespace brask {

// Shared with whoever passes the mutex on, who may still be notifying when the
// waiting thread has already gone on.
struct FairMutex::Ticket {
  std::atomic<bool> called = false;
  Signal signal;

  std::optional<std::monostate> try_take() const {
    if (!called) return std::nullopt;
    return std::monostate();
  }
  Wake wake() { return {.signal = &signal}; }
};

FairMutex::Held FairMutex::lock() {
  const auto ticket = std::make_shared<Ticket>();
  {
    auto state = state_.lock();
    if (!std::exchange(state->held, true)) return Held(*this);
    state->queue.push_back(ticket);
  }
  try {
    wait_for(*ticket);
  } catch (...) {
    bool called;
    {
      auto state = state_.lock();
      called = std::erase(state->queue, ticket) == 0;
    }
    if (called) pass_on();
    throw;
  }
  return Held(*this);
}

void FairMutex::pass_on() {
  std::shared_ptr<Ticket> next;
  {
    auto state = state_.lock();
    if (state->queue.empty()) {
      state->held = false;
      return;
    }
    next = std::move(state->queue.front());
    state->queue.pop_front();
  }
  next->called = true;
  next->signal.notify();
}

}  // namespace brask
