// Ticker: a beat for things that are done every so often.
#pragma once

#include <optional>

#include "base/async/wait.h"

namespace brask {

// A source that is ready once a period, first after one period. A beat that is
// taken late moves the ones behind it: nothing piles up after a stall. Used by one
// thread.
class Ticker {
 public:
  explicit Ticker(Duration period) : period_(period), next_(after(period)) {}

  std::optional<std::monostate> try_take() {
    if (Clock::now() < next_) return std::nullopt;
    next_ = after(period_);
    return std::monostate();
  }
  Wake wake() const { return {.at = next_}; }

 private:
  const Duration period_;
  Deadline next_;
};

}  // namespace brask
