// Stopwatch: what the steps of a piece of work took, for people.
#pragma once

#include <chrono>
#include <utility>

#include "base/async/deadline.h"

namespace brask::search {

class Stopwatch {
 public:
  // Since the last call, or the beginning.
  Duration lap() { return Clock::now() - std::exchange(last_, Clock::now()); }

 private:
  Deadline last_ = Clock::now();
};

inline std::int64_t milliseconds(Duration duration) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(duration).count();
}

}  // namespace brask::search
