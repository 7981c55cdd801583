// ChiefSupervisor: keeps the Chief at work when nobody asks anything of him.
#pragma once

#include "base/async/task.h"
#include "work/chief/chief_desk.h"

namespace brask {

// Looks after what other processes have left, and then goes on its rounds. Nothing that the Chief
// has planned begins before the first look.
class ChiefSupervisor {
 public:
  // The desk has to outlive it.
  explicit ChiefSupervisor(const ChiefDesk& desk) : desk_(desk) {}

  void start();
  void stop() { rounds_ = {}; }

 private:
  void look_after_the_dead();

  const ChiefDesk& desk_;
  Task<> rounds_;
};

}  // namespace brask
