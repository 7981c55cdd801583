// What a CancelToken shares with its copies. For cancel.cpp and wait.cpp alone.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/guarded.h"
#include "base/async/wait.h"

namespace brask {

struct CancelToken::State {
  explicit State(Deadline deadline) : deadline(deadline) {}

  std::atomic<bool> cancelled = false;
  const Deadline deadline;  // never later than the parent's
  Signal signal;
  Guarded<std::vector<std::weak_ptr<State>>> children;
};

}  // namespace brask
