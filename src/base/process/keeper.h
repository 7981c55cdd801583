// Keeper: ends programs when our own process is gone, however it went.
#pragma once

#include <sys/types.h>

#include <utility>

namespace brask {

// Starts a program of its own, if it doesn't run yet. That watches over us, and when we end it
// kills the sessions that haven't ended. Throws std::system_error.
void start_keeper();

// A session "begins" or "ends". The first is said by the session itself, before it is any program:
// we may be gone before we know its id. That takes no more than a call to the system.
void tell_keeper(const char* change, pid_t session);

// A session that has begun, and that nobody minds any more when this is dropped.
class Kept {
 public:
  explicit Kept(pid_t session) : session_(session) {}
  Kept(Kept&& other) noexcept : session_(std::exchange(other.session_, 0)) {}
  Kept& operator=(Kept&&) = delete;
  ~Kept() {
    if (session_ != 0) tell_keeper("ends", session_);
  }

 private:
  pid_t session_;
};

}  // namespace brask
