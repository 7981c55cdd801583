// BackgroundTasks: tasks that go on when whoever began them has answered.
#pragma once

#include <utility>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/task.h"

namespace brask {

// For any number of tasks. Its own end cancels and joins those that still run.
class BackgroundTasks {
 public:
  BackgroundTasks() = default;
  ~BackgroundTasks() { close(); }

  // Runs `function` in a task that no cancel of the present one reaches.
  template <class Function>
  void start(Function function) {
    start(CancelToken(), std::move(function));
  }
  // The same, with a token that ends it as well.
  template <class Function>
  void start(const CancelToken& token, Function function) {
    const UseToken use(token);
    Task<> task = spawn(std::move(function));
    std::vector<Task<>> ended;  // they go when nothing is locked
    const auto tasks = tasks_.lock();
    for (Task<>& other : *tasks) {
      if (other.finished()) ended.push_back(std::move(other));
    }
    std::erase_if(*tasks, [](const Task<>& other) { return !other; });
    tasks->push_back(std::move(task));
  }

  // Ends them all, side by side. Not to be called by one of them.
  void close() {
    const std::vector<Task<>> ended = std::exchange(*tasks_.lock(), {});
    for (const Task<>& task : ended) task.cancel();
  }

 private:
  Guarded<std::vector<Task<>>> tasks_;
};

}  // namespace brask
