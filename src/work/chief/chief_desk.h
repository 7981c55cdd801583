// ChiefDesk: where people and agents turn to with what they want of the Chief. What it changes it
// also tells the application.
#pragma once

#include "base/rpc/event_bus.h"
#include "work/chief/coordinator/patrol.h"
#include "work/chief/runs/chief_runs.h"

namespace brask {

struct ChiefMemorySearchRequest;

// For any number of tasks. Everything throws Failure.
struct ChiefDesk {
  ChiefCoordinator& chief;
  ChiefRuns& runs;
  SessionStore& sessions;
  const EventBus events;

  // Gives the record as it goes out.
  Json tell(const auto& record) const { return tell(to_json(record)); }
  Json tell(Json what) const {
    events.emit(kChiefUpdated, what);
    return what;
  }

  ChiefOverview overview(const std::optional<std::string>& mission_id,
                         ledger::TimelineWish timeline = {}) const;
  DispatchMissionResult dispatch(DispatchMissionRequest request,
                                 const std::optional<ChiefDeliveryTarget>& delivery) const;
  // All interrupted ones when there is no id. What was working on them has ended then. `is_meant`
  // as for the Chief's own cancel_mission().
  CancelMissionDetailedResult cancel(const std::optional<std::string>& mission,
                                     const std::optional<std::string>& reason,
                                     bool (*is_meant)(MissionStatus) = is_open) const;
  BatchApprovalResult resolve(const std::vector<std::string>& approvals, BatchDecision decision,
                              const std::optional<std::string>& note) const;
  void forget_work(const std::string& approval_id) const;
  LaunchWorkflowDraftResult launch(const std::string& draft) const;
  // Looks first whether an assistant has just forgotten something. These may hear the query; the
  // user and models on this machine see what stays here as well.
  ChiefMemorySearchResponse search(const ChiefMemorySearchRequest& request, Hearers text,
                                   bool sees_local) const;
  ledger::Reconciled reconcile() const;
  // `synced_profiles` are those that have changed before.
  PatrolOutcome patrol(std::optional<std::uint64_t> synced_profiles = {}) const;
  // Learns what the assistants' workspaces say of them, and what these have remembered. Gives the
  // number of those with news. Never fails.
  std::uint64_t sync_profiles() const;
};

}  // namespace brask
