// Keeper: ends programs when our own process is gone, however it went.
#pragma once

#include <sys/types.h>

#include <string>
#include <utility>

namespace brask {

// As long as it lives, a program of its own watches over us, and kills the session when we end
// without having dropped this.
class Kept {
 public:
  // Starts that program, if it doesn't run yet. Throws std::system_error.
  Kept();
  Kept(Kept&& other) noexcept
      : start_(std::exchange(other.start_, "")), session_(std::exchange(other.session_, 0)) {}
  Kept& operator=(Kept&&) = delete;
  ~Kept();

  // What the session's first process has to have in its environment: we may be gone before we know
  // its id.
  static constexpr const char* kVariable = "BRASK_KEEPER_START";
  const std::string& start() const { return start_; }
  void watch(pid_t session);

 private:
  std::string start_;  // until it's watched
  pid_t session_ = 0;
};

}  // namespace brask
