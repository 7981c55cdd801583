// Tasks: functions that run on pooled threads and never outlive their owner.
#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/wait.h"

namespace brask {

// What join() throws for a task that ended by being cancelled.
class TaskCancelled : public std::runtime_error {
 public:
  TaskCancelled() : std::runtime_error("The task was cancelled") {}
};

// What a task shares with its thread.
struct TaskState {
  explicit TaskState(CancelToken token) : token(std::move(token)) {}
  virtual ~TaskState() = default;
  virtual void work() = 0;

  const CancelToken token;
  std::exception_ptr error;
  std::atomic<bool> finished = false;
  Signal finishing;
  std::shared_ptr<Signal> group;  // also told when the task has finished
};

// Runs the task's work on a thread of the pool, which grows as needed: a task may
// block for as long as it likes.
void start_on_pool(std::shared_ptr<TaskState> task);

template <class T>
struct TaskResult : TaskState {
  using TaskState::TaskState;
  std::optional<std::conditional_t<std::is_void_v<T>, std::monostate, T>> result;
};

template <class T = void>
class Task {
 public:
  Task() = default;
  explicit Task(std::shared_ptr<TaskResult<T>> state) : state_(std::move(state)) {}
  Task(Task&&) = default;
  Task& operator=(Task&& other) {
    stop();
    state_ = std::move(other.state_);
    return *this;
  }
  // A task that is dropped is cancelled and joined.
  ~Task() { stop(); }

  explicit operator bool() const { return state_ != nullptr; }

  // Makes its waits throw Cancelled. Returns at once.
  void cancel() const { state_->token.cancel(); }

  bool finished() const { return state_->finished; }

  // The source of the task's end, for wait_any().
  struct Finished {
    TaskState& task;
    std::optional<std::monostate> try_take() const {
      if (!task.finished) return std::nullopt;
      return std::monostate();
    }
    Wake wake() const { return {.signal = &task.finishing}; }
  };
  Finished end() const { return {*state_}; }

  // Waits for the end, and gives the result or throws what the task threw. The
  // task is empty afterwards.
  T join() {
    wait_for(end());
    const auto state = std::exchange(state_, nullptr);
    if (state->error) std::rethrow_exception(state->error);
    if (!state->result) throw TaskCancelled();
    if constexpr (!std::is_void_v<T>) return *std::move(state->result);
  }

  // Lets the task run on without an owner, for the few that may be stuck in a
  // system call while the program ends. What it uses must be its own.
  void abandon() { state_ = nullptr; }

 private:
  void stop() {
    if (!state_) return;
    const CancelShield shield;
    cancel();
    wait_for(end());
    state_ = nullptr;
  }

  std::shared_ptr<TaskResult<T>> state_;
};

// Starts `function` on a pooled thread. Its token is a child of the caller's, so
// cancelling a task also cancels what it started.
template <class Function>
auto spawn(Function function, std::shared_ptr<Signal> group = nullptr) {
  using T = std::invoke_result_t<Function&>;
  struct Running final : TaskResult<T> {
    Running(Function function, CancelToken token)
        : TaskResult<T>(std::move(token)), function(std::move(function)) {}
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
  auto state = std::make_shared<Running>(std::move(function), CancelToken::current().child());
  state->group = std::move(group);
  start_on_pool(state);
  return Task<T>(std::move(state));
}

// Several tasks with one owner, who hears of each end. Used by one thread.
template <class T = void>
class TaskGroup {
 public:
  template <class Function>
  void spawn(Function function) {
    tasks_.push_back(brask::spawn(std::move(function), finishing_));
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
    Wake wake() const { return {.signal = group.finishing_.get()}; }
  };
  Next next() { return {*this}; }

  // The end of the group cancels and joins the rest.
  ~TaskGroup() { cancel(); }

 private:
  std::shared_ptr<Signal> finishing_ = std::make_shared<Signal>();
  std::vector<Task<T>> tasks_;
};

}  // namespace brask
