// Channel: a queue between tasks.
#pragma once

#include <deque>
#include <optional>
#include <utility>

#include "base/async/guarded.h"
#include "base/async/wait.h"

namespace brask {

// Any number of tasks may send and take. Each value goes to one taker, in the order
// sent; which one is left open. There is no limit: what nobody takes stays in memory.
template <class T>
class Channel {
 public:
  // Never waits. False when the channel is closed; the value is then lost.
  bool send(T value) {
    {
      auto state = state_.lock();
      if (state->closed) return false;
      state->queue.push_back(std::move(value));
    }
    changed_.notify();
    return true;
  }

  // What was sent before can still be taken.
  void close() {
    state_.lock()->closed = true;
    changed_.notify();
  }

  std::size_t size() const { return state_.lock()->queue.size(); }

  // Waits for the next value; nothing once the channel is closed and empty.
  std::optional<T> take() { return wait_for(*this); }

  // As a source the channel gives the same.
  std::optional<std::optional<T>> try_take() {
    auto state = state_.lock();
    if (state->queue.empty()) {
      if (!state->closed) return std::nullopt;
      return std::make_optional<std::optional<T>>(std::nullopt);
    }
    auto value = std::make_optional(std::move(state->queue.front()));
    state->queue.pop_front();
    return std::make_optional<std::optional<T>>(std::move(value));
  }
  Wake wake() { return {.signal = &changed_}; }

 private:
  struct State {
    std::deque<T> queue;
    bool closed = false;
  };
  Guarded<State> state_;
  Signal changed_;
};

}  // namespace brask
