// Workers: agents that work in the background at the wish of the user, each in a session of its own
// and, when that is asked for, in a working tree of its own.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/files/saved_document.h"
#include "base/rpc/event_bus.h"
#include "changes/worktrees/worker_worktrees.h"
#include "chat/queues/errands.h"
#include "work/items/item_ledger.h"
#include "work/workers/other_workers.h"
#include "work/workers/watched_errand.h"
#include "work/workers/worker_records.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// For any number of tasks. Several processes share the file: each runs its own workers and lists
// all. What one has said is gone with its process, the rest stays. A worker whose process has died
// is interrupted, and goes on when somebody speaks to it. Each change of one is told as
// "brask://worker-updated". An item that one works on knows of it, and how it ended.
class Workers {
 public:
  // All have to outlive it.
  Workers(const std::filesystem::path& file, FindConversation find, Errands& errands,
          const WorkspaceStore& workspaces, const FileRouting& places, WorkerWorktrees& worktrees,
          const ItemLedger& items, const EventBus& events)
      : file_(file, {.mode = kOwnerOnly}),
        find_(std::move(find)),
        errands_(errands),
        workspaces_(workspaces),
        places_(places),
        worktrees_(worktrees),
        items_(items),
        events_(events) {}
  ~Workers() { end(); }

  // Before anybody asks for workers. These are listed as well, and whatever is meant for one of
  // them goes there.
  void add(OtherWorkers& others) { others_ = &others; }
  void connect_agents(HasAgent has_agent) { has_agent_ = std::move(has_agent); }
  // Says what a session has changed in a directory, whoever else works there.
  using FilesOf =
      std::function<WorktreeDifferences(const std::string& session, const std::string& directory)>;
  void connect_files(FilesOf files_of) { files_of_ = std::move(files_of); }
  // Deletes a conversation that was a worker's alone, when he leaves the list.
  using DeleteSession = std::function<void(const std::string& session)>;
  void connect_sessions(DeleteSession delete_session) {
    delete_session_ = std::move(delete_session);
  }

  // Notes which workers a dead process has left in mid-work, and tells. Whoever looks at workers
  // does so first. Never fails.
  void settle_left() const;

  // Returns when the worker is there; it goes on by itself. One without a prompt begins with its
  // title, or waits for the first message. Throws Failure.
  WorkerSummaryView start(const WorkerStartRequest& request, bool begins_with_title);

  // The oldest first.
  std::vector<WorkerSummaryView> list(const WorkerListFilter& filter) const;
  // Whether any works in that tree. Throws Failure when nobody can tell.
  bool are_at_work_in(const std::string& tree) const;
  // Whether this process runs the worker, or has run it.
  bool has(const std::string& id) const {
    if (others_ && OtherWorkers::has(id)) return others_->is_here(id);
    return workers_.lock()->contains(id);
  }
  // Whether one works in that session whom this process runs, or he still notes what he has left.
  bool has_run_in(const std::string& session_id) const;
  // What a worker has said and done: only the last lines of it, if any number is given. Throws
  // Failure when there is no such worker.
  WorkerReadView read(const std::string& id, std::optional<std::uint64_t> tail) const;

  // Says something to a worker: for its running turn, or in the mode "follow_up" for one of its
  // own. Nothing when the worker won't hear it any more. Throws Failure when it can't be said.
  std::optional<WorkerSummaryView> send(const std::string& id, const std::string& content,
                                        const std::string& mode);
  // What it has done stays on its branch, which its last report names.
  // False when there is nothing to stop.
  bool stop(const std::string& id, const std::string& reason);

  // Before a session is deleted: who works there ends, and what he has done stays on his branch.
  void stop_in(const std::string& session_id);
  // The session is deleted: nothing is known any more of who has worked there. Throws Failure.
  void forget(const std::string& session_id);

  // What belongs to the work of an agent: all that he begins now in that session.
  std::vector<std::string> work_in(const std::optional<std::string>& session) const {
    return errands_.work_in(session);
  }

  // Whether one of them belongs to that mission or worker, and isn't over.
  bool has_parts_of(const std::string& work) const;
  // A scheduled run was stopped, or a chat deleted: all that it has begun ends as well. Throws
  // Failure.
  void stop_parts_of(const std::string& work, const std::string& reason);

  // Brings up to date what is known of those in a project whose folder was renamed.
  void follow(const ProjectMove& move);

  // The application is being closed: who still gets a working tree isn't started. Returns at once.
  void make_no_more() { worktrees_.close(); }
  // Interrupts the work of all.
  void end();

 private:
  struct Worker {
    StoredWorker it;
    WorkerTranscript transcript;
    std::string errand;  // on which it works, if any
    std::string missed;  // in its working tree, until its report says so
    bool is_stopping = false;
    bool is_busy = false;  // with its prompts
    Task<> run;            // from its first prompt until it is over
  };
  using All = std::map<std::string, Worker>;

  // Gives those who have left the list for that, for clean_up_after().
  std::vector<StoredWorker> save(const StoredWorker& worker);
  void clean_up_after(const std::vector<StoredWorker>& gone);
  bool take_over(const std::string& id);
  std::optional<WorkerSummaryView> change(const std::string& id, const auto& change);
  void add_text(const std::string& id, std::string_view text);
  bool tell(const std::string& id, const std::string& prompt);
  std::optional<ConversationPrompt> take_next(const std::string& id, const WatchedResult& last);
  void run(const std::string& id);
  std::optional<std::string> reason_to_stop(const StoredWorker& worker) const;
  void put_away(const std::string& id, std::string report);
  void leave_tree(const std::string& id);
  WatchedResult take_turn(const std::string& id, ConversationPrompt turn);

  mutable SavedDocument<BraskWorkersFile> file_;
  const FindConversation find_;
  Errands& errands_;
  const WorkspaceStore& workspaces_;
  const FileRouting& places_;
  WorkerWorktrees& worktrees_;
  const ItemLedger& items_;
  const EventBus events_;
  OtherWorkers* others_ = nullptr;
  HasAgent has_agent_ = [](const std::string&) { return false; };
  FilesOf files_of_ = [](const auto&, const auto&) { return WorktreeDifferences(); };
  DeleteSession delete_session_ = [](const auto&) {};
  Guarded<All> workers_;  // that this process runs, or has run
};

}  // namespace brask
