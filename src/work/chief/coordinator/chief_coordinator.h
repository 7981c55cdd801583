// ChiefCoordinator: the one through whom missions, and all who work on them, change. After
// each change it starts what may begin now.
#pragma once

#include <atomic>
#include <functional>

#include "changes/worktrees/worker_worktrees.h"
#include "work/chief/ledger/delegation_ledger.h"
#include "work/chief/ledger/draft_ledger.h"
#include "work/chief/ledger/worker_claims.h"
#include "work/chief/memory/chief_memory.h"
#include "work/chief/records/overview.h"

namespace brask {

// Who does the work. Each only begins it, and returns at once; the work tells the coordinator how
// it fares.
struct ChiefHands {
  std::function<void(const ClaimedWorker&)> start_worker;
  std::function<void(const ledger::ClaimedDelegation&)> start_delegation;
  // A delegation has ended: perhaps the Chief is to be told.
  std::function<void(const std::string& delegation)> report;
};

// For any number of tasks. All have to outlive it. Everything throws Failure, unless it says so;
// what only follows from a change, such as an alert, is logged when it fails.
class ChiefCoordinator {
 public:
  ChiefCoordinator(ChiefStore& store, ChiefMemory& memory, WorkerWorktrees& worktrees)
      : store_(store), memory_(memory), worktrees_(worktrees) {}

  // Before anything else.
  void connect(ChiefHands hands) { hands_ = std::move(hands); }

  ChiefStore& store() const { return store_; }
  ChiefMemory& memory() const { return memory_; }

  // Starts all that may begin. Never fails. Nothing begins before reconcile() has been there once:
  // the places of the dead would still be taken.
  void schedule();
  // Begins nothing any more: this process ends, and others have it all.
  void rest() { reconciled_ = false; }
  // Finds out what other processes were working on when they died. All that can be resumed, and the
  // user is told of it.
  ledger::Reconciled reconcile();

  ChiefConfig update_config(const ChiefConfigPatch& patch);
  ChiefOverview overview(const std::optional<std::string>& mission_id,
                         ledger::TimelineWish timeline = {});

  // --- missions
  // `delivery` is the Chief's conversation that is to hear of the result.
  DispatchMissionResult dispatch(const DispatchMissionRequest& request,
                                 const std::optional<ChiefDeliveryTarget>& delivery = {});
  WorkerRunRecord reinforce(const ReinforceSquadRequest& request);
  // With all that was begun for it, and all missions that only wait for it. Throws ChiefFailure if
  // `is_meant` says no to what it has come to by then; but what was begun for a mission that is
  // over can still be stopped. `has_workers` says whether there is any of it that isn't in the
  // ledger.
  CancelMissionDetailedResult cancel_mission(const std::string& id,
                                             const std::optional<std::string>& reason,
                                             bool (*is_meant)(MissionStatus) = is_open,
                                             bool has_workers = false);
  CancelMissionDetailedResult cancel_interrupted(const std::string& reason);
  // Cancels what was begun for a mission or a worker that somebody has stopped. Gives the runs and
  // delegations that this has stopped.
  std::vector<std::string> cancel_parts(const std::string& work, const std::string& reason);

  // --- delegations
  // False when that changes nothing.
  bool transition(const std::string& delegation, DelegationStatus status,
                  const std::optional<std::string>& report);
  // One that waited for a job goes on: its next turn has begun.
  void go_on(const std::string& delegation);

  // What a dead process has left goes on in the same session.
  DelegationRecord resume_delegation(const std::string& id);

  // --- runs of workers
  // False when the run isn't to begin any more.
  bool begin_worker(const std::string& id);
  std::optional<ledger::ActivityReceipt> note_activity(const std::string& id,
                                                       const std::string& seen);
  // Nothing works on the run any more.
  void runtime_finished(const std::string& id);
  // Gives whether there was anything to stop. The reason is the run's last report.
  bool cancel_worker(const std::string& id, const std::string& reason);
  // A run has ended without a word of its agent.
  void settle_exit(const std::string& id, WorkerRunStatus status, const std::string& message);
  // What a worker has come to, for the user's approval. `assistant_root` is where the assistant who
  // leads it keeps his memories.
  ApprovalItem record_handoff(WorkerHandoff handoff,
                              const std::optional<std::string>& assistant_root);
  // Another attempt in the same working tree, or on the branch that a stopped one has left.
  WorkerRunRecord resume(const ResumeWorkerRequest& request);
  // The engine that runs a worker whose own says nothing.
  std::string inherited_engine(const std::string& assistant_id,
                               const std::optional<std::string>& explicit_engine);

  // --- what the user decides
  // One after the other. What was changed since the user saw it is shown again instead of merged,
  // and stays on its branch when he rejects it.
  BatchApprovalResult resolve_approvals(const std::vector<std::string>& ids, BatchDecision decision,
                                        const std::optional<std::string>& note);

  WorkflowDraftRecord upsert_draft(const UpsertWorkflowDraftRequest& request,
                                   const std::optional<ChiefDeliveryTarget>& delivery = {});
  bool discard_draft(const std::string& id);
  // Where the steps say nothing of it, they work in that workspace. `steps` may have other
  // assistants than the draft.
  LaunchWorkflowDraftResult launch_draft(const std::string& id,
                                         const std::optional<std::vector<WorkflowDraftStep>>& steps,
                                         const std::optional<std::string>& workspace_path);

  // The working tree of a run, beside the project of its mission.
  WorkerWorktree worktree_of(const WorkerRunRecord& run);
  // Removes the working tree of a run that is over without a question. What was done there stays on
  // its branch, since only rejecting it gives it up; the last words of the run name that.
  void end_worktree(const WorkerRunRecord& run, bool refuses = false);

 private:
  struct Resolution;

  void begin(const std::string& id, const std::function<void()>& start);
  void require_write_scope(const std::optional<std::string>& workspace,
                           const WorkerMandate& mandate) const;
  ledger::PlannedMission plan_delegation(MissionRecord mission, WorkerMandate mandate,
                                         const std::optional<std::string>& project_workspace_id);
  std::vector<std::string> cancel_downstream(const std::string& upstream,
                                             const std::string& reason);
  CancelMissionDetailedResult follow_cancelled(const ledger::StoppedParts& stopped,
                                               const std::string& reason);
  // What the user is told of a delivery that changes these files: first of those that the worker
  // was to leave alone.
  std::string delivery_summary(const WorkerRunRecord& run, const std::vector<std::string>& files);
  // What the user is to decide on after a handoff. Brings the run into the state that goes with it.
  ApprovalItem approval_for(WorkerRunRecord& run);
  // Tells whoever has to do with a run what it has come to. No failure there takes that back.
  void pass_on(const WorkerRunRecord& run, const std::optional<std::string>& assistant_root);
  void reconcile_alerts(const std::string& after);
  void tidy_worktrees();
  void report_neighbours(const std::vector<std::string>& missions);

  void decide(Resolution& it, BatchDecision decision, const std::optional<std::string>& note);
  void reject(Resolution& it, const std::optional<std::string>& note);
  void merge(Resolution& it, const std::optional<std::string>& note);
  void try_again(Resolution& it);
  void release(Resolution& it);
  void return_conflict(Resolution& it, const MergeOutcome& conflict);
  void remember_outcome(const Resolution& it, const std::optional<std::string>& note);

  ChiefStore& store_;
  ChiefMemory& memory_;
  WorkerWorktrees& worktrees_;
  ChiefHands hands_;
  std::atomic<bool> reconciled_ = false;
  KeyedMutex<std::string> ends_;  // of runs: nobody goes on in a tree that is being put away
};

}  // namespace brask
