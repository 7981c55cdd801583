// Role: what only one of several daemons does at a time, though all of them could, such as keeping
// time for schedules.
//
//   Role relay(directory / "relay.role");
//   relay.start([&] { connect(); }, [&] { disconnect(); });
#pragma once

#include <filesystem>
#include <functional>

#include "base/async/task.h"
#include "base/async/watched.h"

namespace brask {

class Role {
 public:
  // The file is for nobody else. Touches nothing yet.
  explicit Role(std::filesystem::path file) : file_(std::move(file)) {}

  // Runs `work` in a task of its own once no other daemon has the role: at once, or within a second
  // of the other's end, whatever that was like. From then on this daemon has the role until stop(),
  // also when the work is done. `end` runs before others can have it, and can't be cancelled.
  void start(std::function<void()> work, std::function<void()> end = nullptr);
  // Cancels the work, and gives the role away.
  void stop() { task_ = {}; }

  bool is_mine() const { return is_mine_.get(); }

 private:
  void serve(const std::function<void()>& work, const std::function<void()>& end);

  const std::filesystem::path file_;
  Watched<bool> is_mine_;
  Task<> task_;
};

}  // namespace brask
