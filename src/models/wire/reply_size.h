// ReplySize: how much memory a streamed reply takes, so that no service can fill it.
#pragma once

#include <cstddef>

#include "models/wire/attempt_error.h"

namespace brask {

class ReplySize {
 public:
  // Far more than any model says at once.
  static constexpr std::size_t kMost = 16 * 1024 * 1024;

  // What is kept of an event. Throws AttemptError when that is too much.
  void add(std::size_t bytes) {
    bytes_ += bytes;
    if (bytes_ > kMost) throw too_large();
  }
  void add(const Json& value);

  // Another reply would be no shorter.
  static AttemptError too_large() {
    return {AttemptError::Retry::never, 0, "the reply of the model is too large"};
  }

 private:
  std::size_t bytes_ = 0;
};

}  // namespace brask
