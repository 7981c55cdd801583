// Points in time to wait for, on the clock that nobody can set.
#pragma once

#include <algorithm>
#include <chrono>

namespace brask {

using Clock = std::chrono::steady_clock;
using Duration = std::chrono::nanoseconds;
using Deadline = Clock::time_point;

inline constexpr Deadline kNever = Deadline::max();

// That long from now. Takes any unit, since limits often come from outside and
// need not fit into a Duration: more than a century means never.
template <class Number, class Unit>
Deadline after(std::chrono::duration<Number, Unit> duration) {
  constexpr std::chrono::duration<double> kCentury = std::chrono::years(100);
  if (duration > kCentury) return kNever;
  return Clock::now() + std::chrono::duration_cast<Duration>(std::max(duration, duration.zero()));
}

}  // namespace brask
