// Keeper: ends programs when our own process is gone, however it went.
#pragma once

#include <sys/types.h>

#include <utility>

namespace brask {

// As long as it lives, a program of its own watches over us, and kills the session when we end
// without having dropped this.
class Kept {
 public:
  // Starts that program, if it doesn't run yet. Throws std::system_error.
  Kept();
  Kept(Kept&& other) noexcept : session_(std::exchange(other.session_, 0)) {}
  Kept& operator=(Kept&&) = delete;
  ~Kept();

  void watch(pid_t session);

 private:
  pid_t session_ = 0;
};

}  // namespace brask
