#include "base/async/fair_mutex.h"

#include <utility>

namespace brask {

FairMutex::Held FairMutex::lock() {
  Turn turn;
  {
    auto state = state_.lock();
    if (std::exchange(state->held, true)) {
      state->queue.push_back(&turn);
    } else {
      turn.set(true);
    }
  }
  try {
    wait_for(turn.until(true));
  } catch (...) {
    if (std::erase(state_.lock()->queue, &turn) == 0) {
      // It was called, or will be in a moment.
      const CancelShield shield;
      wait_for(turn.until(true));
      pass_on();
    }
    throw;
  }
  return Held(*this);
}

void FairMutex::pass_on() {
  Turn* next;
  {
    auto state = state_.lock();
    if (state->queue.empty()) {
      state->held = false;
      return;
    }
    next = state->queue.front();
    state->queue.erase(state->queue.begin());
  }
  next->set(true);
}

}  // namespace brask
