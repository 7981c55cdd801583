#include "base/async/task.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace brask {

namespace {

void run(TaskState& task) {
  {
    const UseToken use(task.token);
    try {
      task.work();
    } catch (const Cancelled&) {
      // No result tells join() so.
    } catch (...) {
      task.error = std::current_exception();
    }
  }
  const auto group = task.group;
  task.finished = true;
  task.finishing.notify();
  if (group) group->notify();
}

// Threads that wait for a task a while before they end. There is always one for
// every task: nothing queues behind a task that blocks.
class Pool {
 public:
  void start(std::shared_ptr<TaskState> task) {
    {
      const std::lock_guard lock(mutex_);
      if (waiting_ > tasks_.size()) {
        tasks_.push_back(std::move(task));
        arrived_.notify_one();
        return;
      }
    }
    std::thread([this, task = std::move(task)]() mutable {
      do {
        run(*task);
        task.reset();
        task = next();
      } while (task);
    }).detach();
  }

 private:
  std::shared_ptr<TaskState> next() {
    constexpr auto kIdleTime = std::chrono::seconds(10);
    std::unique_lock lock(mutex_);
    ++waiting_;
    const bool any = arrived_.wait_for(lock, kIdleTime, [this] { return !tasks_.empty(); });
    --waiting_;
    if (!any) return nullptr;
    auto task = std::move(tasks_.front());
    tasks_.pop_front();
    return task;
  }

  std::mutex mutex_;
  std::condition_variable arrived_;
  std::size_t waiting_ = 0;
  std::deque<std::shared_ptr<TaskState>> tasks_;
};

}  // namespace

void start_on_pool(std::shared_ptr<TaskState> task) {
  // Never destroyed: idle threads use it while the process ends.
  static Pool& pool = *new Pool;
  pool.start(std::move(task));
}

}  // namespace brask
