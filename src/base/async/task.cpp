#include "base/async/task.h"

#include <thread>

#include "base/async/watched.h"

namespace brask {

namespace {

constinit thread_local const TaskState* running = nullptr;

void run(TaskState& task) {
  running = &task;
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
  running = nullptr;
  task.finished = true;
  task.finishing.notify();
  if (task.group) task.group->notify();
}

using TaskPointer = std::shared_ptr<TaskState>;
using NextTask = Watched<TaskPointer>;

// Threads that wait for a task a while before they end. Whoever worked last is at
// the back and works next, so that those at the front end when fewer are needed.
Guarded<std::vector<NextTask*>>& idle_threads() {
  // Never destroyed: they use it while the process ends.
  static auto& threads = *new Guarded<std::vector<NextTask*>>;
  return threads;
}

TaskPointer wait_for_task() {
  constexpr auto kIdleTime = std::chrono::seconds(10);
  NextTask next;
  const auto any = next.until([](const TaskPointer& task) { return task != nullptr; });
  idle_threads().lock()->push_back(&next);
  if (auto won = wait_any(any, at(after(kIdleTime))); won.index() == 0) return std::get<0>(won);
  if (std::erase(*idle_threads().lock(), &next) == 1) return nullptr;
  // Somebody has just chosen this thread.
  return wait_for(any);
}

void work(TaskPointer task) {
  for (; task; task = wait_for_task()) {
    run(*task);
    task.reset();
  }
}

}  // namespace

bool TaskState::runs_here() const { return running == this; }

void start_on_pool(std::shared_ptr<TaskState> task) {
  NextTask* idle = nullptr;
  {
    auto threads = idle_threads().lock();
    if (!threads->empty()) {
      idle = threads->back();
      threads->pop_back();
    }
  }
  if (idle) {
    idle->set(std::move(task));
  } else {
    std::thread(work, std::move(task)).detach();
  }
}

}  // namespace brask
