/*
 * Keeps one task for each request id in a locked map, and cancels a task by taking it out and
 * letting it go once the lock is released.
 */
#include "chat/answers/running_answers.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace brask {

void RunningAnswers::start(const std::string& id, std::function<void()> answer) {
  const CancelShield shield;  // the answer outlives the request for it
  cancel(id);
  std::vector<Task<>> finished;  // they go when nothing is locked
  Task<> task = spawn(std::move(answer));
  const auto tasks = tasks_.lock();
  for (auto it = tasks->begin(); it != tasks->end();) {
    if (it->second.finished()) {
      finished.push_back(std::move(it->second));
      it = tasks->erase(it);
    } else {
      ++it;
    }
  }
  // Another start with this id may have come in since cancel. Its task is swapped out and
  // destroyed after the lock, which was declared later.
  std::swap((*tasks)[id], task);
}

void RunningAnswers::cancel(const std::string& id) {
  const auto cancelled = tasks_.lock()->extract(id);
}

void RunningAnswers::cancel_all() {
  Tasks all;
  tasks_.lock()->swap(all);
  // Every task is told to stop before the first is destroyed.
  for (const auto& [id, task] : all) task.cancel();
}

std::size_t RunningAnswers::count() const {
  const auto tasks = tasks_.lock();
  return std::ranges::count_if(*tasks, [](const auto& it) { return !it.second.finished(); });
}

}  // namespace brask
