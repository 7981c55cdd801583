// ChiefRuns: the work that the coordinator has claimed, as turns of sessions that nobody looks at.
#pragma once

#include <map>
#include <memory>

#include "base/async/background_tasks.h"
#include "base/async/watched.h"
#include "base/containers/bounded_lru_map.h"
#include "chat/queues/errands.h"
#include "sessions/store/session_store.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/jobs/background_jobs.h"
#include "work/workers/item_notes.h"
#include "work/workers/other_workers.h"
#include "work/workers/watched_errand.h"
#include "workspaces/catalog/workspace_record.h"

namespace brask {

// Tells the application that something under the Chief has changed.
inline constexpr const char* kChiefUpdated = "brask://super-agent-updated";

// How the turns of an agent run that has such an order.
TurnTerms terms_of(const WorkerMandate& mandate, std::optional<std::string> agent_type);

// For any number of tasks. A run that is stopped leaves what it has done on its branch. One that
// ends because the daemon does keeps its working tree, and is interrupted for whoever comes next.
class ChiefRuns : public OtherWorkers {
 public:
  // All have to outlive it.
  ChiefRuns(ChiefCoordinator& chief, WorkerWorktrees& worktrees, Errands& errands,
            SessionStore& sessions, BackgroundJobs& jobs, const ItemLedger& items,
            const EventBus& events);
  ~ChiefRuns() override { close(); }

  // Before anything runs. Workers whose agent isn't there get the engine of their assistant.
  void connect_agents(HasAgent has_agent) { has_agent_ = std::move(has_agent); }

  // Says whether a worker of somebody else belongs to that mission, and isn't over.
  using HasParts = std::function<bool(const std::string& mission)>;
  void connect_workers(HasParts has_parts) { has_parts_ = std::move(has_parts); }
  bool has_other_parts(const std::string& mission) const { return has_parts_(mission); }

  // Cancels the missions whose items the user has cancelled. Nobody works on those that were
  // interrupted, and would hear of that: whoever shows them to the user asks for it first.
  void follow_items();
  std::vector<WorkerSummaryView> list(bool finished) override;
  std::optional<WorkerReadView> read(const std::string& id) override;
  std::optional<WorkerSummaryView> send(const std::string& id, const std::string& content,
                                        const std::string& mode) override;
  bool stop(const std::string& id, const std::string& reason) override;
  bool is_here(const std::string& id) override;
  void stop_parts_of(const std::string& work, const std::string& reason) override;
  bool was_stopped(const std::string& work) override;

  // What belongs to the work of an agent: all that he begins now in that session.
  std::vector<std::string> work_in(const std::optional<std::string>& session) const {
    return errands_.work_in(session);
  }

  // What a worker has come to, told by somebody else than his own turn. Throws Failure.
  ApprovalItem record_handoff(WorkerHandoff handoff);
  // Waits for a turn that has delivered its result already and is about to end.
  void wait_for_end(const std::string& id) const;
  // Keeps turns out of a worker's session, in which the user may speak with him as well, until the
  // result is dropped. Null while one runs there.
  std::shared_ptr<void> hold(const std::string& id) const;
  // Ends the turns of these, which the ledger has given up already, and removes what they leave.
  void tear_down(const std::vector<std::string>& ids);
  // Tells the Chief of what has ended, and nobody has told him because a daemon died, or the queue
  // couldn't be written.
  void catch_up_on_reports();
  // Tells the application how a worker stands now.
  void tell(const std::string& id);

  // Ends all turns, as if this process had died.
  void close();

 private:
  // A run or a delegation that works here.
  struct Live {
    std::string id;
    CancelToken token;
    std::string turn_id;
    std::atomic<bool> stopped = false;
    std::function<void()> settle = {};  // notes what has come of it, once that is known
    Watched<bool> ended = {};
  };
  using LiveWork = std::shared_ptr<Live>;

  template <class Work>
  void start(const std::string& id, const char* turn, Work work);
  void give_up(const Live& live, const std::string& why);
  LiveWork find_live(const std::string& id) const;
  // False when nothing worked here.
  bool end_live(const std::string& id);

  bool go_on(const std::string& id, const std::string& wish);

  // `wish` is what the user wants besides of one who has delivered.
  void run_worker(const ClaimedWorker& claimed, Live& live,
                  const std::optional<std::string>& wish = {});
  std::optional<WorkerWorktree> prepare_worktree(const ClaimedWorker& claimed, std::string& others);
  ConversationPrompt prompt_for(const ClaimedWorker& claimed, const Live& live,
                                const std::optional<WorkspaceInfoDto>& lead,
                                const std::optional<WorkerWorktree>& tree);
  // Tells the application of a worker.
  void tell_worker(const WorkerRunRecord& run, JsonObject news = {});
  void settle_worker(const WorkerRunRecord& run, const WatchedResult& result,
                     const std::optional<WorkerWorktree>& tree,
                     const std::optional<WorkspaceInfoDto>& lead);
  void save_changes(const WorkerRunRecord& run, const WorkerWorktree& tree, WorkerHandoff& handoff);

  // What the work on a mission is part of, the mission included.
  std::vector<std::string> work_of(const std::string& mission);
  // Cancels a mission whose item the user has cancelled.
  void follow_item(const std::string& mission);

  void run_delegation(const ledger::ClaimedDelegation& claimed, Live& live);
  bool delegation_goes_on(const DelegationRecord& delegation);
  void settle_delegation(const DelegationRecord& delegation, const WatchedResult& result,
                         const std::string& engine);
  void settle_delegation(const DelegationRecord& delegation, DelegationStatus status,
                         const std::string& report);
  // Tells the application of a delegation.
  void tell_delegation(const DelegationRecord& delegation, JsonObject news);
  void tell_status(const DelegationRecord& delegation, std::string_view status);

  void report(const std::string& delegation);
  // Whether that was something else the last time.
  bool note_once(const std::string& id, std::string_view state);
  // Tells the item of a mission, if it has one, once of each state.
  void note_in_item(WorkerSummaryView view, std::string_view state);

  // Keeps what the agent says, and notes in `progress` how far it is.
  ErrandWatcher watcher_for(const Live& live, const ConversationPrompt& prompt,
                            DelegationProgress& progress);
  // The same, which also notes in the ledger how it goes, and tells the application.
  ErrandWatcher watcher_for(const Live& live, const WorkerRunRecord& run,
                            const ConversationPrompt& prompt, DelegationProgress& progress);
  ErrandWatcher watcher_for(const Live& live, const DelegationRecord& delegation,
                            const std::string& session, const ConversationPrompt& prompt,
                            DelegationProgress& progress);
  void add_text(const std::string& id, std::string_view text);

  ChiefCoordinator& chief_;
  ChiefStore& store_;
  WorkerWorktrees& worktrees_;
  Errands& errands_;
  SessionStore& sessions_;
  BackgroundJobs& jobs_;
  const ItemLedger& items_;
  const EventBus events_;
  HasAgent has_agent_ = [](const std::string&) { return true; };
  HasParts has_parts_ = [](const std::string&) { return false; };
  using Transcripts = BoundedLruMap<std::string, WorkerTranscript>;
  Guarded<Transcripts> transcripts_{Transcripts(100)};
  using States = BoundedLruMap<std::string, std::string>;
  Guarded<States> noted_{States(500)};  // in items
  Guarded<std::map<std::string, LiveWork>> live_;
  BackgroundTasks tasks_;  // end before the rest goes
};

}  // namespace brask
