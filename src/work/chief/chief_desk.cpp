/*
 * Joins the coordinator, the runs, the workspaces and the event bus into single operations.
 * Requests have their assistants and projects resolved against the workspaces before the
 * coordinator gets them. Where a decision touches running workers, the order counts: cancelling
 * changes the records first and then tears the workers down, while resolving approvals holds the
 * workers before it decides. Reconciling and patrolling tell the application afterwards what they
 * have found.
 */
#include "work/chief/chief_desk.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>

#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "settings/assistant_workspaces.h"
#include "work/chief/chief_requests.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/records/chief_failure.h"
#include "work/chief/runs/assistants.h"
#include "workspaces/catalog/assistants.h"

namespace brask {

namespace {

Json all_of(const auto& records) {
  JsonArray all;
  for (const auto& it : records) all.push_back(to_json(it));
  return all;
}

}  // namespace

ChiefOverview ChiefDesk::overview(const std::optional<std::string>& mission_id,
                                  ledger::TimelineWish timeline) const {
  runs.follow_items();
  return chief.overview(mission_id, timeline);
}

DispatchMissionResult ChiefDesk::dispatch(
    DispatchMissionRequest request, const std::optional<ChiefDeliveryTarget>& delivery) const {
  // Fills in the targets in the request itself, which is why dispatch() takes its own copy.
  resolve_targets(sessions.workspaces(), request);
  return chief.dispatch(request, delivery);
}

CancelMissionDetailedResult ChiefDesk::cancel(const std::optional<std::string>& mission,
                                              const std::optional<std::string>& reason,
                                              bool (*is_meant)(MissionStatus)) const {
  const CancelShield shield;  // whoever has asked may be gone; the agents have to stop all the same
  // `is_meant` and the question about other parts count only for a single mission. Without an id a
  // blank reason is replaced by a usual one.
  const auto result =
      mission ? chief.cancel_mission(*mission, reason, is_meant, runs.has_other_parts(*mission))
              : chief.cancel_interrupted(filled(reason) ? *reason : "Cleared interrupted mission");
  // Only the workers that the coordinator reports as cancelled are torn down, so this needs its
  // result.
  runs.tear_down(result.cancelled_worker_ids);
  return result;
}

// Splits the approvals into those that can be decided now and those whose worker can't be held.
// The first go to the coordinator together, the others come back as failed with their status
// unchanged. The holds last until the return, so that they cover the decision and the clean-up
// after it.
BatchApprovalResult ChiefDesk::resolve(const std::vector<std::string>& approvals,
                                       BatchDecision decision,
                                       const std::optional<std::string>& note) const {
  std::vector<std::string> ready;
  std::vector<ApprovalResolutionItem> busy;
  // Nobody begins anything in a working tree that goes with the decision.
  std::map<std::string, std::shared_ptr<void>> held;
  for (const std::string& id : approvals) {
    const auto approval = chief.store().read(ledger::find_approval, id);
    const auto worker = approval ? approval->worker_id : std::nullopt;
    // A failed hold is kept as an empty pointer, so each worker is waited for and asked once. Two
    // open approvals of one busy worker both end up in `busy` with a single try.
    if (worker && !held.contains(*worker)) {
      // The user sees what is to be approved a moment before its worker is gone.
      runs.wait_for_end(*worker);
      held.emplace(*worker, runs.hold(*worker));
    }
    const bool is_open = approval && (approval->status == ApprovalStatus::pending ||
                                      approval->status == ApprovalStatus::needs_review);
    // Only an open approval is turned away for its worker. One that is unknown or decided already
    // goes on to the coordinator, which has the answer for it.
    if (worker && is_open && !held.at(*worker)) {
      busy.push_back({id, approval->status,
                      "The worker is busy with what was said to him in his chat, or his work is "
                      "being decided on already; wait until that is done, or stop him, and decide "
                      "then"});
    } else {
      ready.push_back(id);
    }
  }
  auto result = chief.resolve_approvals(ready, decision, note);
  // The coordinator never saw the busy ones, so both its count and its list have to be completed.
  // With two busy approvals and one failure there, the count is 3.
  result.failed_count += busy.size();
  std::ranges::move(busy, std::back_inserter(result.results));
  // The busy items in the list are pending or need review, so none of them loses its work here.
  for (const ApprovalResolutionItem& it : result.results) {
    if (it.status == ApprovalStatus::rejected) forget_work(it.approval_id);
  }
  // Goes over the workers that couldn't be held as well.
  for (const auto& [worker, hold] : held) runs.tell(worker);
  return result;
}

// The assistant's other workers would take it for done.
void ChiefDesk::forget_work(const std::string& approval_id) const try {
  // The decision is already stored when this runs, so a failure is logged and not passed on.
  // Without an approval, a worker or a root for the lead there is nothing to look up, and it ends
  // quietly.
  const auto approval = chief.store().read(ledger::find_approval, approval_id);
  if (!approval || !approval->worker_id) return;
  const auto lead = sessions.workspaces().find_assistant_workspace(approval->lead_assistant_id);
  const auto root = lead ? filled(lead->root_path) : std::nullopt;
  if (root) chief.memory().forget_handoff(*root, *approval->worker_id);
} catch (const std::exception& failure) {
  log_warning("chief", std::string("Refused work is still remembered: ") + failure.what());
}

LaunchWorkflowDraftResult ChiefDesk::launch(const std::string& id) const {
  const auto draft = chief.store().read(ledger::find_workflow_draft, id);
  if (!draft) throw ChiefFailure(ChiefFault::not_found, "Workflow draft not found: " + id);
  const WorkspaceStore& workspaces = sessions.workspaces();
  // A copy: the steps get their resolved assistants here and go to the coordinator beside the id
  // of the draft. All are resolved before anything is launched, so a throw on the last step leaves
  // nothing half begun.
  auto steps = draft->steps;
  for (WorkflowDraftStep& step : steps) {
    step.lead_assistant_id = resolve_assistant(workspaces, step.lead_assistant_id, false);
  }
  return chief.launch_draft(
      id, steps,
      resolve_project_path(workspaces, draft->workspace_path, draft->project_workspace_id));
}

ChiefMemorySearchResponse ChiefDesk::search(const ChiefMemorySearchRequest& request, Hearers text,
                                            bool sees_local) const {
  constexpr std::uint32_t kUsual = 12;
  // Can't throw, so a search still works with what is known when the assistants can't be read.
  sync_profiles();
  return chief.memory().search(request.query, request.limit.value_or(kUsual),
                               {.superseded = request.include_superseded, .local = sees_local},
                               text);
}

ledger::Reconciled ChiefDesk::reconcile() const {
  auto lost = chief.reconcile();
  for (const WorkerRunRecord& run : lost.interrupted) runs.tell(run.id);
  for (const DelegationRecord& it : lost.delegations) runs.tell(it.delegation_id);
  // One event carries all interrupted runs. Lost delegations are told one by one above and raise
  // no alert.
  if (!lost.interrupted.empty()) events.emit("brask://chief-alert", all_of(lost.interrupted));
  return lost;
}

PatrolOutcome ChiefDesk::patrol(std::optional<std::uint64_t> synced_profiles) const {
  auto outcome = run_chief_patrol(chief.store());
  if (!outcome.alerts.empty()) events.emit("brask://chief-alert", all_of(outcome.alerts));
  // Quiet when nothing has changed. With no alerts, nothing resolved and 2 profiles synced there
  // is an update but no alert event. A missing count is treated as zero here and is left out of
  // the message.
  if (!outcome.alerts.empty() || outcome.auto_resolved > 0 || synced_profiles.value_or(0) > 0) {
    JsonObject news{{"surfacedAlerts", outcome.alerts.size()},
                    {"autoResolvedCount", outcome.auto_resolved}};
    if (synced_profiles) news.set("syncedProfiles", *synced_profiles);
    tell(Json(std::move(news)));
  }
  return outcome;
}

// First forgets the assistants that were deleted, then learns from those in the catalog. One
// deleted assistant, and another with both a changed profile and new memories, give 1 + 1 + 1 = 3.
std::uint64_t ChiefDesk::sync_profiles() const try {
  std::uint64_t news = 0;
  const WorkspaceStore& workspaces = sessions.workspaces();
  for (const auto& profile : chief.store().read(ledger::list_assistant_profiles)) {
    const std::string& id = profile.assistant_id;
    // Being absent from the catalog isn't enough to be forgotten; the workspace directory has to
    // count as deleted.
    if (!was_deleted(workspaces, resolve_assistant_workspace_dir(workspaces.roots(), id))) continue;
    chief.memory().forget_assistant(id);
    ++news;
  }
  for (const KnownAssistant& it : known_assistants(*workspaces.catalog_snapshot())) {
    // One attempt for each assistant, so that a failure with one doesn't keep the others from
    // being synced. What was counted before the failure stays counted.
    attempt("chief", fill_in("Super-Agent profile sync skipped for assistant '{}'", it.id), [&] {
      news += chief.memory().sync_profile(it) ? 1 : 0;
      if (it.root && !chief.memory().distill_memories_of(it).skipped_noop) ++news;
    });
  }
  return news;
} catch (const std::exception& failure) {
  log_warning("chief", std::string("Can't look at the assistants: ") + failure.what());
  return 0;
}

}  // namespace brask
