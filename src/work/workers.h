// Workers: agents that work in the background at the wish of the user, each in a session of its own
// and, when that is asked for, in a working tree of its own.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/rpc/event_bus.h"
#include "changes/worktrees/worker_worktrees.h"
#include "chat/live/live_sessions.h"
#include "work/worker_records.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// For any number of tasks. What is known of workers is gone with the process; their sessions,
// working trees and branches stay. Each change of one is told as "brask://worker-updated".
class Workers {
 public:
  // All have to outlive it.
  Workers(LiveSessions& sessions, const WorkspaceStore& workspaces, WorkerWorktrees& worktrees,
          const EventBus& events)
      : sessions_(sessions), workspaces_(workspaces), worktrees_(worktrees), events_(events) {}

  // Returns when the worker is there; it goes on by itself. One without a prompt begins with its
  // title, or waits for the first message. Throws Failure.
  WorkerSummaryView start(const WorkerStartRequest& request, bool begins_with_title);

  // The oldest first.
  std::vector<WorkerSummaryView> list(const WorkerListFilter& filter) const;
  // With the last lines only, if any number is given. Throws Failure when there is no such worker.
  WorkerReadView read(const std::string& id, std::optional<std::uint64_t> tail) const;

  // Says something to a worker: for its running turn, or in the mode "follow_up" for the time after
  // it. Nothing when there is none that could hear it. Throws Failure when it can't be said.
  std::optional<WorkerSummaryView> send(const std::string& id, const std::string& content,
                                        const std::string& mode);
  // Its working tree goes with it, unless somebody has locked that; its last report says so then.
  // False when there is nothing to stop.
  bool stop(const std::string& id, const std::string& reason);

 private:
  struct Worker {
    WorkerSummaryView view;
    std::string session_id;
    std::string transcript;
    bool transcript_cut = false;
    std::optional<WorkerWorktree> worktree;
    enum { waiting, running, ended } run = waiting;
    bool is_stopping = false;
  };
  using All = std::map<std::string, Worker>;

  std::optional<WorkerSummaryView> change(const std::string& id, const auto& change);
  void add_text(const std::string& id, std::string_view text);
  // False when it has begun already.
  bool begin(const std::string& id, const std::string& prompt);
  void run(const std::string& id, const std::string& prompt);
  std::string work(const std::string& id, const std::string& prompt);
  bool is_running(const std::string& id) const;
  bool is_stopping(const std::string& id) const;

  LiveSessions& sessions_;
  const WorkspaceStore& workspaces_;
  WorkerWorktrees& worktrees_;
  const EventBus events_;
  Guarded<All> workers_;
  Guarded<TaskGroup<>> runs_;  // end before the rest goes
};

}  // namespace brask
