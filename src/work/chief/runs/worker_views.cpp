/*
 * Turns runs and delegations into the one kind of summary the user's list of workers shows, with
 * internal states reduced to a few plain words. Both conversions fill the same fields and leave
 * empty what their source doesn't have; the kind tells them apart afterwards.
 */
#include "work/chief/runs/worker_views.h"

#include "base/text/filled.h"

namespace brask {

namespace {

// What the user reads for each WorkerRunStatus and each DelegationStatus.
constexpr const char* kRuns[] = {"starting",    "starting",  "working",   "waiting", "completed",
                                 "interrupted", "completed", "completed", "failed",  "stopped"};
// Indexed by the number of the status, so the order must be that of the enum, and a new status
// needs its word here. It differs from the table above: here "failed" comes before "interrupted".
constexpr const char* kDelegations[] = {"starting",  "starting", "working",     "waiting",
                                        "completed", "failed",   "interrupted", "stopped"};

std::optional<std::string> report_of(const std::optional<std::string>& text) {
  const auto given = filled(text);
  return given ? std::optional(worker_report(*given)) : std::nullopt;
}

// One who had done his work, which the user has rejected, or whose mission he has cancelled.
bool was_refused(const WorkerRunRecord& run) {
  // Needs a run with a handoff, as it is read without a check. A run that was superseded doesn't
  // count as refused.
  return run.status == WorkerRunStatus::stopped && !run.superseded_by &&
         run.handoff->outcome == HandoffOutcome::succeeded;
}

}  // namespace

WorkerSummaryView view_of(const WorkerRunRecord& run) {
  auto report = run.handoff ? report_of(run.handoff->summary) : std::nullopt;
  // The report exists only if there is a handoff, so it has to be tested first. A report "Done" of
  // refused work then reads "Not accepted: Done".
  if (report && was_refused(run)) report->insert(0, "Not accepted: ");
  return {.id = run.id,
          .item_id = run.item_id,
          .title = run.title,
          .status = kRuns[static_cast<std::size_t>(run.status)],
          .session_id = run.session_id(),
          .workspace_id = {},
          .worktree_path = run.worktree_path,
          .branch = run.branch,
          .engine = filled(run.engine).value_or("Standard"),
          .last_report = std::move(report),
          .started_at = run.started_at,
          .updated_at = run.updated_at,
          .worktree_id = run.worktree_id,
          .model = run.mandate.wish.model_id,
          .kind = "super_agent_worker",
          .mission_id = run.mission_id};
}

WorkerSummaryView view_of(const DelegationRecord& it) {
  // A delegation has no worktree or branch of its own to show, but names its target workspace. Its
  // creation counts as its start, so the time is there even while it is queued.
  return {.id = it.delegation_id,
          .item_id = {},
          .title = it.title,
          .status = kDelegations[static_cast<std::size_t>(it.status)],
          .session_id = it.session_id,
          .workspace_id = it.target_workspace_id,
          .worktree_path = {},
          .branch = {},
          .engine = filled(it.engine).value_or("Standard"),
          .last_report = report_of(it.last_report),
          .started_at = it.created_at,
          .updated_at = it.updated_at,
          .worktree_id = {},
          .model = {},
          .kind = "super_agent_delegation",
          .mission_id = it.mission_id};
}

}  // namespace brask
