// Points in time to wait for, on the clock that nobody can set.
#pragma once

#include <chrono>

namespace brask {

using Clock = std::chrono::steady_clock;
using Duration = std::chrono::nanoseconds;
using Deadline = Clock::time_point;

inline constexpr Deadline kNever = Deadline::max();

// That long from now. A duration beyond what the clock can hold means never.
inline Deadline after(Duration duration) {
  const Deadline now = Clock::now();
  return duration > kNever - now ? kNever : now + duration;
}

}  // namespace brask
