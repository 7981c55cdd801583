// RepoTasks: the long work on the index of one repository, one piece at a time.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "search/protocol/status.h"
#include "search/workspace/base_shards.h"

namespace brask::search {

// For any number of tasks.
class RepoTasks {
 public:
  // Does the work, and gives what to say when it is done.
  using Work = std::function<std::string(const ProgressCallback& report)>;
  // Hears of progress and ends. Called on the task itself, and must not wait.
  using Listener = std::function<void(const protocol::TaskStatus&)>;

  RepoTasks(std::string repo_id, Listener listener)
      : repo_id_(std::move(repo_id)), listener_(std::move(listener)) {}

  // Starts a task, which goes on when the caller is cancelled. If one of that kind is at work,
  // gives that one; if another is, nothing. But what a client asks for ends what the repository
  // does by itself, and a move to another commit ends the folding of deltas.
  std::optional<protocol::TaskStatus> start(std::string task_id, protocol::TaskKind kind,
                                            Work work);

  // The last hundred tasks are known.
  std::optional<protocol::TaskStatus> find(const std::string& task_id) const;
  std::optional<protocol::TaskStatus> active() const;

  // Waits for the end of a task, and gives how it ended. Throws Failure for an unknown one.
  protocol::TaskStatus wait(const std::string& task_id) const;

  // Whether it is this call that cancels it; nothing for an unknown task.
  std::optional<bool> cancel(const std::string& task_id);

  // Ends what is at work, and waits for that. Nothing starts any more.
  void close();
  bool is_closed() const { return state_.lock()->is_closed; }

 private:
  struct Entry {
    Watched<protocol::TaskStatus> status;
    const CancelToken token = CancelToken().child();
    std::atomic<bool> is_cancelled = false;
  };
  struct State {
    std::deque<std::shared_ptr<Entry>> all;  // the oldest first
    std::shared_ptr<Entry> active;
    bool is_closed = false;
  };

  std::shared_ptr<Entry> entry(const std::string& task_id) const;
  void run(Entry& entry, const Work& work);

  const std::string repo_id_;
  const Listener listener_;
  Guarded<State> state_;
  FairGuarded<Task<>> running_;  // held by whoever starts the next one, until he has
};

}  // namespace brask::search
