// A limit for work that stands still while the work waits for the user.
#pragma once

#include <functional>

#include "base/async/wait.h"

namespace brask {

// False when the time ran out: the waits of `work` then threw Cancelled, as with within().
bool within_working_time(Duration limit, const std::function<void()>& work);

// In this block the user has to do something first, so no time passes for the work that this thread
// is at.
class WaitingForUser {
 public:
  WaitingForUser();
  ~WaitingForUser();
  WaitingForUser(const WaitingForUser&) = delete;
  WaitingForUser& operator=(const WaitingForUser&) = delete;
};

}  // namespace brask
