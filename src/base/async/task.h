// Tasks: functions that run on pooled threads and never outlive their owner.
#pragma once

#include <atomic>
#include <exception>
#include <memory>
#include <optional>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/wait.h"
#include "base/failure.h"

namespace brask {

// What join() throws for a task that ended by being cancelled.
class TaskCancelled : public std::runtime_error {
 public:
  TaskCancelled() : std::runtime_error("The task was cancelled") {}
};

// What a task shares with its thread.
struct TaskState {
  TaskState(CancelToken token, const Signal* group) : token(std::move(token)), group(group) {}
  virtual ~TaskState() = default;
  virtual void work() = 0;
  bool runs_here() const;

  const CancelToken token;
  const Signal* const group;  // also told when the task has finished
  std::exception_ptr error;
  std::atomic<bool> finished = false;
  const Signal finishing;
};

// Runs the task's work on a thread of the pool. There is always one: nothing
// queues behind a task that blocks.
void start_on_pool(std::shared_ptr<TaskState> task);

template <class T>
struct TaskResult : TaskState {
  using TaskState::TaskState;
  std::optional<std::conditional_t<std::is_void_v<T>, std::monostate, T>> result;
};

// The owner's handle; used by one thread at a time. A task that is dropped is
// cancelled and joined, however long it takes to end. One that drops its own
// handle, as the last user of the object that holds it, is cancelled and runs on
// to its end.
template <class T = void>
class Task {
 public:
  Task() = default;
  explicit Task(std::shared_ptr<TaskResult<T>> state) : state_(std::move(state)) {}
  Task(Task&&) = default;
  Task& operator=(Task&& other) {
    const Task replaced(std::exchange(state_, std::exchange(other.state_, nullptr)));
    return *this;
  }
  ~Task() {
    if (!state_) return;
    cancel();
    if (state_->runs_here()) return;
    const CancelShield shield;
    wait_for(end());
  }

  explicit operator bool() const { return state_ != nullptr; }

  // Makes its waits throw Cancelled. Returns at once.
  void cancel() const { state_->token.cancel(); }

  bool finished() const { return state_->finished; }

  // The source of the task's end, for wait_any().
  struct Finished {
    const TaskState& task;
    std::optional<std::monostate> try_take() const {
      if (!task.finished) return std::nullopt;
      return std::monostate();
    }
    Wake wake() const { return {.signal = &task.finishing}; }
  };
  Finished end() const { return {*state_}; }

  // Waits for the end, and gives the result or throws what the task threw. The
  // task is empty afterwards; it is untouched when the waiting was cancelled.
  T join() {
    if (state_->runs_here()) throw Failure("A task can't wait for its own end");
    wait_for(end());
    const auto state = std::exchange(state_, nullptr);
    if (state->error) std::rethrow_exception(std::exchange(state->error, nullptr));
    if (!state->result) throw TaskCancelled();
    if constexpr (!std::is_void_v<T>) return *std::move(state->result);
  }

  // Lets the task run on without an owner, for the few that may be stuck in a
  // system call while the program ends. What it uses must be its own. A cancel of
  // those above it still reaches it.
  void abandon() { state_ = nullptr; }

 private:
  std::shared_ptr<TaskResult<T>> state_;
};

// Starts `function` on a pooled thread. Its token is a child of the caller's, so
// cancelling a task also cancels what it started. Throws std::system_error when
// the system has no thread left; the function has not run then.
template <class Function>
auto spawn(Function function, const Signal* group = nullptr) {
  using T = std::invoke_result_t<Function&>;
  struct Running final : TaskResult<T> {
    Running(Function function, const Signal* group)
        : TaskResult<T>(CancelToken::current().child(), group), function(std::move(function)) {}
    void work() override {
      // What the function captured is gone before the task counts as finished.
      Function mine = std::move(*function);
      function.reset();
      if constexpr (std::is_void_v<T>) {
        mine();
        this->result.emplace();
      } else {
        this->result.emplace(mine());
      }
    }
    std::optional<Function> function;
  };
  auto state = std::make_shared<Running>(std::move(function), group);
  start_on_pool(state);
  return Task<T>(std::move(state));
}

// Several tasks with one owner, who hears of each end. Used by one thread.
template <class T = void>
class TaskGroup {
 public:
  TaskGroup() = default;
  TaskGroup(const TaskGroup&) = delete;
  TaskGroup& operator=(const TaskGroup&) = delete;
  // The end of the group cancels and joins the rest.
  ~TaskGroup() { cancel(); }

  template <class Function>
  void spawn(Function function) {
    tasks_.push_back(brask::spawn(std::move(function), &finishing_));
  }

  std::size_t size() const { return tasks_.size(); }
  bool empty() const { return tasks_.empty(); }

  void cancel() const {
    for (const auto& task : tasks_) task.cancel();
  }

  // As for a single task.
  void abandon() {
    for (auto& task : tasks_) task.abandon();
    tasks_.clear();
  }

  // The source of the next finished task, ready to be joined. It never comes
  // while the group is empty.
  struct Next {
    TaskGroup& group;
    std::optional<Task<T>> try_take() const {
      for (auto& task : group.tasks_) {
        if (!task.finished()) continue;
        auto done = std::move(task);
        task = std::move(group.tasks_.back());
        group.tasks_.pop_back();
        return done;
      }
      return std::nullopt;
    }
    Wake wake() const { return {.signal = &group.finishing_}; }
  };
  Next next() { return {*this}; }

 private:
  const Signal finishing_;
  std::vector<Task<T>> tasks_;
};

}  // namespace brask
