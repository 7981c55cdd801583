// Workflows that are planned first, and then launched as a whole.
#include <map>

#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/chief/coordinator/draft_steps.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/records/chief_failure.h"
#include "work/chief/records/ledger_time.h"
#include "work/chief/records/tier_rules.h"

namespace brask {

// Creates a draft or replaces the one with the given id. All checks run before the store is
// changed, so a bad request leaves an existing draft as it was.
WorkflowDraftRecord ChiefCoordinator::upsert_draft(
    const UpsertWorkflowDraftRequest& request, const std::optional<ChiefDeliveryTarget>& delivery) {
  constexpr std::size_t kDigits = 12;
  WorkflowDraftRecord draft;
  draft.title = require_non_empty("title", request.title);
  if (request.steps.empty())
    throw ChiefFailure(ChiefFault::invalid, "Workflow draft requires at least one step");
  draft.steps = normalize_draft_steps(request.steps);
  // Called for its check on cycles alone; the steps are stored in the order the user gave.
  sort_draft_steps(draft.steps);
  const auto id = filled(request.id);
  draft.id = id.value_or("draft_" + new_hex_id().substr(0, kDigits));
  draft.summary = filled(request.summary).value_or("");
  draft.workspace_path = filled(request.workspace_path);
  draft.project_workspace_id = filled(request.project_workspace_id);
  draft.created_at = draft.updated_at = ledger_time();
  return store_.change([&](Database& database) {
    // Looked up within the same change that saves, so both see the same stored draft. A freshly
    // made id isn't looked up.
    const auto stored = id ? ledger::find_workflow_draft(database, *id) : std::nullopt;
    // The request's source wins, then the stored one, then "user".
    draft.source = filled(request.source).value_or(stored ? stored->source : "user");
    // Saving again moves updated_at but keeps the first creation time.
    if (stored) draft.created_at = stored->created_at;
    ledger::save_workflow_draft(database, draft, delivery);
    return draft;
  });
}

bool ChiefCoordinator::discard_draft(const std::string& id) {
  return store_.change(ledger::discard_workflow_draft, require_non_empty("draftId", id));
}

// Turns each step into a mission with its delegation, stores them together, then starts those that
// wait for nothing. The given steps, if any, take the place of the stored ones.
LaunchWorkflowDraftResult ChiefCoordinator::launch_draft(
    const std::string& given_id, const std::optional<std::vector<WorkflowDraftStep>>& given_steps,
    const std::optional<std::string>& workspace_path) {
  constexpr std::size_t kDigits = 10;
  const std::string id = require_non_empty("draftId", given_id);
  const auto draft = store_.read(ledger::find_workflow_draft, id);
  if (!draft) throw ChiefFailure(ChiefFault::not_found, "Workflow draft not found: " + id);
  // A draft can be launched once; any status other than draft is refused.
  if (draft->status != WorkflowDraftStatus::draft) {
    throw Failure(fill_in("Workflow draft {} is already {}", id, to_word(draft->status)));
  }
  if (!hands_.start_delegation) {
    throw Failure("This host does not support receiving delegated turns");
  }
  const std::string workflow = "wf_plan_" + new_hex_id().substr(0, kDigits), now = ledger_time();
  const auto most_retries = store_.read(ledger::read_chief_config).max_retry_rounds;
  std::map<std::string, std::string> missions;  // by their steps
  std::vector<ledger::PlannedMission> planned;
  // Stored steps are normalized again as well. The order matters: missions are made upstream
  // first, so the ids needed below exist already.
  for (const auto& step :
       sort_draft_steps(normalize_draft_steps(given_steps.value_or(draft->steps)))) {
    // A step's own workspace goes before the one given for the launch, and an empty summary falls
    // back to the draft's. Running or planned decides later whether the delegation starts at once
    // or is queued.
    MissionRecord mission{
        .id = "msn_" + new_hex_id(),
        .lead_assistant_id = step.lead_assistant_id,
        .workflow_id = workflow,
        .workspace_path = step.workspace_path ? step.workspace_path : workspace_path,
        .title = step.title,
        .summary = step.summary.empty() ? draft->summary : step.summary,
        .status =
            step.depends_on_step_ids.empty() ? MissionStatus::running : MissionStatus::planned,
        .max_retries = most_retries,
        .created_at = now,
        .updated_at = now};
    for (const std::string& needed : step.depends_on_step_ids) {
      // Step ids become mission ids here. at() would throw for a step not yet seen, which the
      // sorting rules out.
      add_once(mission.depends_on_mission_ids, missions.at(needed));
    }
    missions.emplace(step.id, mission.id);
    WorkerMandate mandate{.goal = mission.title,
                          .summary = mission.summary,
                          .done_means = step.done_means.value_or(
                              "Verify the result against the mission and report the evidence"),
                          .readonly = step.readonly,
                          .wish = step.wish.normalized()};
    // Moves the mission away, so its id has to be noted in missions before this.
    planned.push_back(
        plan_delegation(std::move(mission), std::move(mandate), draft->project_workspace_id));
  }

  // From here the ledger says the workflow is launched, so the starts below have to follow.
  const CancelShield shield;
  auto launched = store_.change(ledger::launch_workflow, *draft, workflow, planned);
  LaunchWorkflowDraftResult result{std::move(launched.draft), workflow, {}};
  for (ledger::PlannedMission& it : launched.missions) {
    // Queued ones are left for schedule(), which transition() calls when a delegation completes.
    if (it.start.delegation.status == DelegationStatus::starting) {
      begin(it.start.delegation.delegation_id, [&] {
        hands_.start_delegation(
            {it.start.delegation, it.mission.workspace_path, std::move(it.start.mandate)});
      });
    }
    // Comes after the start, which still reads the workspace path from this mission.
    result.missions.push_back(std::move(it.mission));
  }
  return result;
}

}  // namespace brask
