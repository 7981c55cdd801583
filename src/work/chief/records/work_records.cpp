/*
 * Builds the JSON code for the records of missions, workers, approvals and drafts, and holds the
 * two longer methods of WorkerRunRecord. The explicit instantiations place that code in this one
 * unit. The two methods work together: next_attempt() resets what session_id() looks at, so a new
 * attempt has no session until it has begun.
 */
#include "base/json/record_code.h"
#include "work/chief/records/approvals.h"
#include "work/chief/records/awareness.h"
#include "work/chief/records/drafts.h"

template struct brask::RecordCode<brask::WorkerHandoff>;
template struct brask::RecordCode<brask::WorkerRunRecord>;
template struct brask::RecordCode<brask::MergeReview>;
template struct brask::RecordCode<brask::ResumeWorkerRequest>;
template struct brask::RecordCode<brask::DelegationProgress>;
template struct brask::RecordCode<brask::DelegationRecord>;
template struct brask::RecordCode<brask::UpdateQueuedExecutionRequest>;
template struct brask::RecordCode<brask::MissionArtifact>;
template struct brask::RecordCode<brask::MissionRecord>;
template struct brask::RecordCode<brask::DispatchMissionRequest>;
template struct brask::RecordCode<brask::DispatchMissionResult>;
template struct brask::RecordCode<brask::ReinforceSquadRequest>;
template struct brask::RecordCode<brask::CancelMissionDetailedResult>;
template struct brask::RecordCode<brask::ApprovalItem>;
template struct brask::RecordCode<brask::BatchApprovalResult>;
template struct brask::RecordCode<brask::ProactiveAlert>;
template struct brask::RecordCode<brask::ActiveThreadEntry>;
template struct brask::RecordCode<brask::GlobalTimelineEntry>;
template struct brask::RecordCode<brask::DistillCooldownRequest>;
template struct brask::RecordCode<brask::DistillCooldownResult>;
template struct brask::RecordCode<brask::ChiefMemorySearchResponse>;
template struct brask::RecordCode<brask::VectorModelConfig>;
template struct brask::RecordCode<brask::VectorModelConfigWrite>;
template struct brask::RecordCode<brask::WorkflowDraftStep>;
template struct brask::RecordCode<brask::WorkflowDraftRecord>;
template struct brask::RecordCode<brask::UpsertWorkflowDraftRequest>;
template struct brask::RecordCode<brask::LaunchWorkflowDraftResult>;

namespace brask {

std::optional<std::string> WorkerRunRecord::session_id() const {
  // A run in a worktree also needs its path, and an empty path counts as none. The id alone proves
  // nothing, since session_of() makes a name for any run.
  const bool has_begun = execution_epoch && status != WorkerRunStatus::queued &&
                         (!uses_worktree || worktree_path.value_or("") != "");
  return has_begun ? std::optional(session_of(id)) : std::nullopt;
}

WorkerRunRecord WorkerRunRecord::next_attempt(std::string new_id) const {
  // Copies everything first, so a new member is carried over unless it is reset below. retry_round
  // stays as it was, so counting the attempt is left to the caller.
  WorkerRunRecord next = *this;
  next.id = std::move(new_id);
  next.status = WorkerRunStatus::queued;
  next.handoff.reset();
  next.finished_at.reset();
  next.superseded_by.reset();
  // Would otherwise name the process that began the earlier run.
  next.execution_epoch.reset();
  next.mandate.resumed_from.reset();
  return next;
}

}  // namespace brask
