// How runs of workers begin, end and go on after a crash.
#include <algorithm>
#include <filesystem>
#include <set>

#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/sqlite/columns.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "changes/worktrees/worker_commits.h"
#include "work/chief/coordinator/alerts.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/write_scope.h"
#include "work/chief/records/chief_failure.h"
#include "work/chief/records/ledger_time.h"
#include "work/chief/records/tier_rules.h"
#include "work/workers/terminal_provider_error.h"

namespace brask {

namespace {

// Turns a missing run into a not_found failure, so callers can use the record without a check.
WorkerRunRecord needed(ChiefStore& store, const std::string& id) {
  auto run = store.read(ledger::find_worker, id);
  if (!run) throw ChiefFailure(ChiefFault::not_found, "Worker not found: " + id);
  return *std::move(run);
}

// Tells the user what a dead process has left. Together with the change itself: nobody would look
// for it again.
void tell_interrupted(Database& database, const ledger::Reconciled& lost) {
  std::vector<std::string> ids, items;
  std::set<std::string> assistants;
  for (const WorkerRunRecord& run : lost.interrupted) {
    ids.push_back(run.id);
    assistants.insert(run.lead_assistant_id);
    if (run.item_id) items.push_back(*run.item_id);
  }
  for (const DelegationRecord& it : lost.delegations) {
    ids.push_back(it.delegation_id);
    assistants.insert(it.target_assistant_id);
  }
  if (ids.empty()) return;
  // The key is made of the ids, runs first and then delegations, as in "recovery:wrk_1,wrk_2". The
  // same loss told twice therefore meets the same row, while another set of ids makes an alert of
  // its own.
  auto alert = new_alert(ledger::read_chief_config(database),
                         ProactiveAlertKind::interrupted_recovery, "recovery:" + joined(ids, ","));
  alert.title = fill_in("{} interrupted worker(s) preserved for recovery", ids.size());
  alert.summary = "Worktrees and claims were kept intact. Resume in-place or switch engine.";
  alert.related_assistant_ids = {assistants.begin(), assistants.end()};
  alert.related_item_ids = std::move(items);
  alert.requires_user_approval = true;
  // dismiss_recovery_alerts() reads `workerIds` out of this JSON to see whether anything is still
  // interrupted, so the name must stay the same in both places. Delegation ids are in the list
  // too, and it looks them up in their own table.
  alert.draft_action =
      Json{{"action", "resume_interrupted"}, {"workerIds", JsonArray(ids.begin(), ids.end())}};
  ledger::raise_alert(database, alert, ledger::AlertSubject());
}

// An agent may take for its answer that the service of its model has refused one.
void judge_outcome(WorkerHandoff& handoff) {
  // A worker that gives no outcome is taken to have succeeded. This comes before the check below,
  // so that such a handoff can be downgraded as well.
  if (!handoff.outcome) handoff.outcome = HandoffOutcome::succeeded;
  const auto error = detect_terminal_provider_error(handoff.engine, handoff.summary);
  if (!error || handoff.outcome != HandoffOutcome::succeeded) return;
  log_warning("chief", fill_in("super_agent: downgrading worker {} handoff outcome from succeeded "
                               "to failed ({})",
                               handoff.worker_id, *error));
  handoff.outcome = HandoffOutcome::failed;
  // The error is added to the pitfalls only if none of them mentions it yet, so the worker's own
  // words aren't doubled.
  const auto tells = [&](const std::string& it) { return it.find(*error) != it.npos; };
  if (std::ranges::none_of(handoff.pitfalls, tells)) {
    handoff.pitfalls.push_back(
        fill_in("Terminal provider/quota error detected in worker output ({})", *error));
  }
}

}  // namespace

// The store's epoch goes with the change, because reconcile() tells the runs of living processes
// from those of dead ones by their epochs.
bool ChiefCoordinator::begin_worker(const std::string& id) {
  return store_.change(ledger::mark_worker_running, id, store_.epoch());
}

std::optional<ledger::ActivityReceipt> ChiefCoordinator::note_activity(const std::string& id,
                                                                       const std::string& seen) {
  return store_.change(ledger::touch_worker_activity, id, store_.epoch(), seen);
}

// tidy_worktrees() passes over runs whose runtime is still live, so the tree of a run that has
// ended is left alone there until this has been called.
void ChiefCoordinator::runtime_finished(const std::string& id) {
  store_.change(ledger::clear_runtime_live, id, store_.epoch());
  schedule();
}

// Throws not_found for an unknown id. False means that nothing was stopped; the schedule and the
// alerts are brought up to date even then.
bool ChiefCoordinator::cancel_worker(const std::string& id, const std::string& reason) {
  const WorkerRunRecord run = needed(store_, id);
  const auto stopped = store_.change(ledger::cancel_with_reason, run.mission_id, id, reason);
  schedule();
  reconcile_alerts("cancelling worker " + id);
  return !stopped.empty();
}

// Ends a run that has brought no handoff by writing one in its place, with `message` as the
// summary. A stopped run counts as rejected, any other status as failed. No approval goes with it,
// so the user isn't asked to decide on anything here.
void ChiefCoordinator::settle_exit(const std::string& id, WorkerRunStatus status,
                                   const std::string& message) {
  WorkerRunRecord run = needed(store_, id);
  run.status = status;
  run.updated_at = ledger_time();
  // Only a status that is over gets an end time; with any other, an earlier one is cleared.
  run.finished_at = is_over(status) ? std::optional(run.updated_at) : std::nullopt;
  run.handoff =
      WorkerHandoff{.worker_id = run.id,
                    .mission_id = run.mission_id,
                    .lead_assistant_id = run.lead_assistant_id,
                    .engine = run.engine,
                    .outcome = status == WorkerRunStatus::stopped ? HandoffOutcome::rejected
                                                                  : HandoffOutcome::failed,
                    .summary = message};
  // The result isn't looked at, unlike in record_handoff(): if the run was settled already, there
  // is only the schedule and the alerts left to bring up to date.
  store_.change(ledger::settle_active_worker, run, std::nullopt);
  schedule();
  reconcile_alerts("worker " + id + " exit");
}

// Whatever the run or its mission lacks becomes an empty string, so callers have to check the
// parts they need, as delivery_summary() does with the project.
WorkerWorktree ChiefCoordinator::worktree_of(const WorkerRunRecord& run) {
  const auto mission = store_.read(ledger::find_mission, run.mission_id);
  return {.project = mission ? mission->workspace_path.value_or("") : "",
          .id = run.worktree_id.value_or(""),
          .path = run.worktree_path.value_or(""),
          .branch = run.branch.value_or(""),
          .session = WorkerRunRecord::session_of(run.id)};
}

// Puts away the working tree of a run that is over. Does nothing if the run had no tree or it's
// gone from the disk. resume() takes the same lock, so a tree can't be removed while it is being
// handed to the next attempt.
void ChiefCoordinator::end_worktree(const WorkerRunRecord& run, bool refuses) {
  if (!run.uses_worktree || !filled(run.worktree_path)) return;
  const auto turn = ends_.lock(run.id);
  if (!std::filesystem::exists(*run.worktree_path)) return;
  // Read again under the lock, since `run` may be older than a resume() that has just finished.
  if (needed(store_, run.id).superseded_by) return;  // the next attempt has the tree
  // An empty answer means there is nothing to tell, and the branch is forgotten. Otherwise the
  // text is kept with the run, so the user can learn what became of the tree.
  const std::string told = worktrees_.set_aside(worktree_of(run), run.title, refuses);
  if (told.empty()) {
    store_.change(ledger::forget_branch, run.id);
  } else {
    store_.change(ledger::add_last_words, run.id, told);
  }
}

// Gives the worker's summary with warnings in front: first the files it was to leave alone, then
// what is published already. It may throw, which approval_for() turns into an approval that needs
// review.
std::string ChiefCoordinator::delivery_summary(const WorkerRunRecord& run,
                                               const std::vector<std::string>& files) {
  constexpr std::size_t kMost = 100;  // whoever has changed more can't be read anyway
  std::string summary = run.handoff ? run.handoff->summary : "";
  std::vector<std::string> published;
  for (const WorkerRunRecord& it : store_.read(ledger::list_workers_for_mission, run.mission_id)) {
    if (it.branch != run.branch) continue;  // an earlier attempt has the same
    for (std::string& name : worktrees_.published(worktree_of(it))) {
      add_once(published, std::move(name));
    }
  }
  if (!published.empty()) {
    summary = fill_in("This is published already, on {}: to reject it takes back nothing there.\n",
                      joined(published, ", ")) +
              summary;
  }
  // The limits are those of the first attempt, so a file that a later attempt was not to touch is
  // judged by what was asked for at the start.
  const WorkerMandate wanted = store_.read(ledger::first_attempt, run).mandate;
  const auto project = worktree_of(run).project;
  // Without limits there is nothing to overstep, and without a project there is no repository to
  // compare the paths in.
  if ((wanted.allowed_paths.empty() && wanted.forbidden_paths.empty()) || project.empty()) {
    return summary;
  }
  const WriteScope scope(resolve_git_common_dir(project), wanted.allowed_paths,
                         wanted.forbidden_paths);
  auto outside = scope.outside(files);
  if (outside.empty()) return summary;
  // Counted before the list is cut: with 130 such files the text says 130, names 100 and ends the
  // list with "…".
  const std::size_t count = outside.size();
  if (count > kMost) outside.resize(kMost);
  return fill_in("This changes {} file(s) that the worker was to leave alone: {}{}\n{}", count,
                 joined(outside, ", "), count > kMost ? ", …" : "", summary);
}

// Builds the approval and changes `run` along with it: its status, end time and retry round. Both
// must then be stored together, as record_handoff() does. `run.handoff` and `run.updated_at` have
// to be set before the call.
ApprovalItem ChiefCoordinator::approval_for(WorkerRunRecord& run) {
  ApprovalItem approval{.id = "apr_" + new_hex_id(),
                        .item_id = run.item_id,
                        .mission_id = run.mission_id,
                        .worker_id = run.id,
                        .lead_assistant_id = run.lead_assistant_id,
                        .title = run.title,
                        .summary = run.handoff->summary,
                        .diff_stats = run.handoff->diff_stats,
                        .branch = run.branch,
                        .worktree_path = run.worktree_path,
                        .created_at = run.updated_at};
  // Everything but success becomes an escalation, even for a run that has no working tree.
  if (run.handoff->outcome != HandoffOutcome::succeeded) {
    const auto most = store_.read(ledger::read_chief_config).max_retry_rounds;
    ++run.retry_round;
    run.finished_at = run.updated_at;
    run.status = WorkerRunStatus::failed;
    approval.kind = ApprovalKind::escalation;
    // The round is raised before it is compared. With a limit of 3, a run that comes in at round 2
    // goes to 3 and is "Worker failed"; one that comes in at 3 goes to 4 and reads "Circuit
    // breaker triggered (4/3 retries)". Only the title differs: the options are the same.
    approval.title = run.retry_round > most
                         ? fill_in("Circuit breaker triggered ({}/{} retries): {}", run.retry_round,
                                   most, run.title)
                         : "Worker failed: " + run.title;
    approval.options = {"Retry with alternate engine", "Stop and discard worktree"};
    return approval;
  }
  run.status = WorkerRunStatus::ready_for_approval;
  approval.kind = run.uses_worktree ? ApprovalKind::merge_worktree : ApprovalKind::accept_readonly;
  // There is no tree to review or merge, so the worker's own summary is all there is to accept.
  if (!run.uses_worktree) return approval;
  // A failure of Git or of the store mustn't lose the worker's report. The approval is then left
  // for manual review with the reason in its note, while the run stays ready for approval.
  try {
    approval.summary = delivery_summary(run, run.handoff->files_changed);
    const WorktreeReview review = worktrees_.review(worktree_of(run));
    approval.merge_review = MergeReview{review.source_commit, review.target_ref};
    // An untouched tree settles itself: the approval is resolved as approved and the run
    // completed, both at the time of the handoff, so the user has nothing to decide.
    // tidy_worktrees() looks at completed runs later on.
    if (WorkerWorktrees::is_untouched(worktree_of(run), review)) {
      run.status = WorkerRunStatus::completed;
      run.finished_at = approval.resolved_at = run.updated_at;
      approval.status = ApprovalStatus::approved;
      approval.decision_note = "Nothing was changed, so there is nothing to merge";
    }
  } catch (const std::exception& failure) {
    approval.status = ApprovalStatus::needs_review;
    approval.decision_note = std::string("Cannot capture review snapshot: ") + failure.what();
  }
  return approval;
}

// Takes a worker's report, settles its run with an approval in one change, and only then tells the
// rest of the system. Throws if the run isn't live, its mission is gone, or somebody else has
// settled it first.
ApprovalItem ChiefCoordinator::record_handoff(WorkerHandoff handoff,
                                              const std::optional<std::string>& assistant_root) {
  WorkerRunRecord run = needed(store_, handoff.worker_id);
  if (!is_live(run.status)) {
    throw Failure(
        fill_in("Worker {} cannot deliver a handoff in state {}", run.id, to_word(run.status)));
  }
  if (!store_.read(ledger::find_mission, run.mission_id)) {
    throw ChiefFailure(ChiefFault::not_found, "Mission not found: " + run.mission_id);
  }
  // The run says whose work this is; whatever the worker put into these two fields is overwritten.
  handoff.mission_id = run.mission_id;
  handoff.lead_assistant_id = run.lead_assistant_id;
  // Has to come before judge_outcome(), which looks for provider errors by engine.
  if (is_blank(handoff.engine)) handoff.engine = run.engine;
  judge_outcome(handoff);
  run.updated_at = ledger_time();
  // approval_for() reads the handoff and the time from the run, so both are put there first.
  run.handoff = std::move(handoff);

  const ApprovalItem approval = approval_for(run);
  const CancelShield shield;
  // The run may have been settled since its status was checked above. False means just that, and
  // throwing here keeps pass_on() from doing its work twice for one run.
  if (!store_.change(ledger::settle_active_worker, run, std::optional(approval))) {
    throw Failure(fill_in("Worker {} already settled its handoff", run.id));
  }
  pass_on(run, assistant_root);
  return approval;
}

// What follows from a handoff that is stored already. The steps in attempt() are extras: each
// names itself and the worker for the log if it fails. The order matters, as work that can't go on
// any more has to be ended before the next is scheduled.
void ChiefCoordinator::pass_on(const WorkerRunRecord& run,
                               const std::optional<std::string>& assistant_root) {
  const WorkerHandoff& handoff = *run.handoff;
  const bool failed = handoff.outcome != HandoffOutcome::succeeded;
  const auto attempt = [&](const char* what, const auto& work) {
    brask::attempt("chief", fill_in("super_agent: failed to {} for worker {}", what, run.id), work);
  };
  if (failed) {
    attempt("end what waits", [&] {
      // The mission is read again, because settling the run may have changed its status. A failed
      // worker alone ends nothing downstream; only a mission that has failed or was cancelled
      // does.
      const auto mission = store_.read(ledger::find_mission, run.mission_id);
      if (mission && (mission->status == MissionStatus::failed ||
                      mission->status == MissionStatus::cancelled)) {
        cancel_downstream(mission->id, handoff.summary);
      }
    });
  }
  schedule();
  reconcile_alerts("worker " + run.id + " handoff");
  // Only failures are counted in the profile and kept as a digest here. The handoff itself is
  // remembered below whatever its outcome, if there is a root to write to.
  if (failed) {
    attempt("update profile", [&] { memory_.count_handoff(handoff); });
    attempt("remember the failure", [&] {
      memory_.record({.assistant_id = run.lead_assistant_id,
                      .category = DigestCategory::mission_outcome,
                      .title = fill_in("Worker {} failed: {}", run.role_name, run.title),
                      .summary = filled(handoff.summary).value_or("No report"),
                      .tags = {"worker-failed", run.engine},
                      .item_id = run.item_id},
                     run.mandate.wish.hearers());
    });
  }
  if (const auto root = filled(assistant_root)) {
    attempt("write the handoff to memory",
            [&] { memory_.remember_handoff(*root, handoff, worktree_of(run).project); });
  }
  if (const auto suggestion = filled(handoff.suggest_cross_assistant)) {
    attempt("pass on its suggestion", [&] {
      // The key holds both the run and the wording, as in "suggest:wrk_1:Update the docs". The
      // same advice from another run is therefore an alert of its own.
      auto alert = new_alert(store_.read(ledger::read_chief_config),
                             ProactiveAlertKind::cross_domain_suggestion,
                             fill_in("suggest:{}:{}", run.id, *suggestion));
      alert.severity = "info";
      alert.title = "Cross-assistant follow-up suggested by " + run.lead_assistant_id;
      alert.summary = *suggestion;
      alert.related_assistant_ids = {run.lead_assistant_id};
      if (run.item_id) alert.related_item_ids = {*run.item_id};
      alert.requires_user_approval = true;
      alert.draft_action = Json{{"action", "delegate_followup"},
                                {"fromAssistantId", run.lead_assistant_id},
                                {"suggestion", *suggestion}};
      store_.change(ledger::raise_alert, alert, ledger::AlertSubject());
    });
  }
}

// Makes a new attempt that takes over from an old run, with an id of its own and, if it's still
// there, the old tree. The lock is that of the old run: end_worktree() waits for it, and then sees
// whether another attempt has followed.
WorkerRunRecord ChiefCoordinator::resume(const ResumeWorkerRequest& request) {
  const auto turn = ends_.lock(request.worker_id);
  const WorkerRunRecord old = needed(store_, request.worker_id);
  WorkerRunRecord next = old.next_attempt("wrk_" + new_hex_id());
  if (old.uses_worktree && filled(old.worktree_path)) {
    if (std::filesystem::exists(*old.worktree_path)) {
      // Checked before anything is stored, so if this throws, the old run stays as it was and can
      // be resumed again.
      WorkerWorktrees::verify(worktree_of(old));
    } else {
      // It was put away. When the attempt begins, it gets another on the same branch.
      next.worktree_id.reset();
      next.worktree_path.reset();
    }
  }
  // A blank override counts as none, and the new attempt keeps the engine of the old.
  next.engine = filled(request.override_engine).value_or(old.engine);
  next.mandate.resumed_from = old.id;
  ++next.retry_round;
  next.updated_at = ledger_time();
  store_.change(ledger::resume_attempt, old.id, next);
  schedule();
  return next;
}

// Goes from the explicit engine to that of the assistant's profile, then to the Chief's, and to
// "Standard" if none will do.
std::string ChiefCoordinator::inherited_engine(const std::string& assistant_id,
                                               const std::optional<std::string>& explicit_engine) {
  const ChiefConfig config = store_.read(ledger::read_chief_config);
  const auto profile = store_.read(ledger::find_assistant_profile, assistant_id);
  // Chosen by whether it's there, not by what it holds: an explicit engine that is blank still
  // hides the profile's.
  const auto own = explicit_engine ? explicit_engine
                   : profile       ? std::optional(profile->engine)
                                   : std::nullopt;
  return first_engine_candidate({own, config.engine}).value_or("Standard");
}

// Marks what dead processes have left as interrupted and tells the user, all in one change, so
// that neither can be stored without the other. Trees are tidied after it, since that takes work
// on the disk.
ledger::Reconciled ChiefCoordinator::reconcile() {
  const CancelShield shield;
  // Who lives is asked when nobody else can write: whoever begins work has his lease by then.
  auto lost = store_.change([this](Database& database) {
    auto found = ledger::reconcile_with_living(database, store_.living_epochs());
    for (const WorkerRunRecord& run : found.interrupted) {
      ledger::add_last_words(database, run.id, "Brask has ended while it worked");
    }
    tell_interrupted(database, found);
    return found;
  });
  if (!lost.unfinished.empty()) {
    log_warning("chief", fill_in("Super-Agent marked {} incomplete approval(s) for manual review",
                                 lost.unfinished.size()));
  }
  tidy_worktrees();
  // Set only after tidy_worktrees(), which goes by this flag to tell the first round from later
  // ones. Set earlier, the first round would look back just one hour.
  reconciled_ = true;
  schedule();
  return lost;
}

// A crash may have come between the end of a run and that of its working tree.
void ChiefCoordinator::tidy_worktrees() {
  // Reads runs that have begun and whose runtime is gone. `wanted` is put into the SQL as text and
  // may use the alias w; the values go to its placeholders. The rows are read in full before any
  // tree is touched, so the store isn't held during the work on the disk.
  const auto runs = [&](const std::string& wanted, const auto&... values) {
    return store_.read([&](Database& database) {
      Query rows(database,
                 "SELECT " + columns_of<WorkerRunRecord>() +
                     " FROM worker_runs AS w WHERE uses_worktree = 1 AND "
                     "runtime_live = 0 AND execution_epoch IS NOT NULL AND " +
                     wanted,
                 values...);
      return readable_rows<WorkerRunRecord>(rows);
    });
  };
  // Or while it was being made. Git may have gone on then, so it's looked for more than once. Most
  // of these runs never had any, so old ones are looked at only when we start.
  const std::string since =
      reconciled_ ? ledger_time(std::chrono::system_clock::now() - std::chrono::hours(1)) : "";
  for (const WorkerRunRecord& run :
       runs("worktree_path IS NULL AND status IN ('interrupted', 'stopped', 'failed') AND "
            "updated_at > ? ORDER BY updated_at DESC LIMIT 50",
            since)) {
    attempt("chief", fill_in("Can't look after what worker {} has begun", run.id),
            [&] { worktrees_.forget_unused(worktree_of(run).project, run.id); });
  }
  // Failed and interrupted runs are left out, as resume() may still go on in their trees. So are
  // runs with an undecided approval, whose tree is still needed, and those superseded, whose tree
  // belongs to the next attempt.
  for (const WorkerRunRecord& run :
       runs("superseded_by IS NULL AND status IN ('stopped', 'merged', 'completed') AND "
            "worktree_path IS NOT "
            "NULL AND NOT EXISTS (SELECT 1 FROM approval_queue AS a WHERE a.worker_id = w.id "
            "AND a.status IN ('pending', 'applying', 'needs_review')) "
            "ORDER BY updated_at DESC LIMIT 200")) {
    std::error_code error;
    // With an error code this doesn't throw, which would end the whole round, as it's outside of
    // attempt(). A path that can't be examined counts as missing and is passed over.
    if (!std::filesystem::exists(*run.worktree_path, error)) continue;
    // Somebody may be at work in a tree that had to stay.
    if (run.handoff && run.handoff->summary.find(kWorkLeft) != std::string::npos) continue;
    attempt("chief", fill_in("The working tree of worker {} stays", run.id), [&] {
      // A merged run has its tree released. For the others end_worktree() takes the lock and looks
      // again whether an attempt has followed since the query.
      if (run.status == WorkerRunStatus::merged) {
        worktrees_.release(worktree_of(run), "HEAD");
      } else {
        end_worktree(run);
      }
    });
  }
}

}  // namespace brask
