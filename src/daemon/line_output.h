// LineOutput: the one way to the desktop shell, shared by everybody who writes.
#pragma once

#include <string_view>

#include "base/async/descriptor.h"
#include "base/async/fair_mutex.h"

namespace brask {

class LineOutput {
 public:
  explicit LineOutput(int descriptor) : descriptor_(descriptor) {}

  // Writes whole lines that nobody else's come between; first come, first
  // served. A line that was begun is finished, also when the task is cancelled.
  // Throws std::system_error when the other end is gone.
  void write(std::string_view lines) {
    const auto turn = mutex_.lock();
    const CancelShield shield;
    write_all(descriptor_, lines);
  }

 private:
  const int descriptor_;
  FairMutex mutex_;
};

}  // namespace brask
