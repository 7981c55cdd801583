// Laps: what a longer piece of work spends its time on, for a log.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/async/deadline.h"

namespace brask {

class Laps {
 public:
  // The time since the last lap, or since the beginning, was for that.
  void end(std::string_view what);

  // "2.3 s: memory 1.9 s, skills 0.3 s", without what took next to nothing. Empty when all
  // together took less than `least`.
  std::string told(Duration least) const;

 private:
  Deadline last_ = Clock::now();
  std::vector<std::pair<std::string, Duration>> all_;
};

}  // namespace brask
