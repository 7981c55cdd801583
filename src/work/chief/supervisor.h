// ChiefSupervisor: keeps the Chief at work when nobody asks anything of him.
#pragma once

#include <filesystem>

#include "base/async/task.h"
#include "base/files/role.h"
#include "work/chief/chief_desk.h"

namespace brask {

// Looks after what other processes have left. Nothing that the Chief has planned begins before this
// first look. Then one of several processes goes on rounds.
class ChiefSupervisor {
 public:
  // The desk has to outlive it; `role` is a file for nobody else.
  ChiefSupervisor(const ChiefDesk& desk, std::filesystem::path role)
      : desk_(desk), rounds_(std::move(role)) {}

  void start();
  void stop() {
    rounds_.stop();
    first_look_ = {};
  }

 private:
  void look_after_the_dead();
  void go_on_rounds();

  const ChiefDesk& desk_;
  Task<> first_look_;
  Role rounds_;
};

}  // namespace brask
