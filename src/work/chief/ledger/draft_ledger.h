// Planned workflows in the Chief's database.
#pragma once

#include "work/chief/ledger/mission_ledger.h"

namespace brask::ledger {

// Throws Failure when another conversation of the Chief is planning it.
void save_workflow_draft(Database& database, const WorkflowDraftRecord& draft,
                         const std::optional<ChiefDeliveryTarget>& delivery);
std::optional<WorkflowDraftRecord> find_workflow_draft(Database& database, const std::string& id);
// Those that can still be changed, the latest change first, 64 at most.
std::vector<WorkflowDraftRecord> list_open_drafts(Database& database);
// False when it can't be changed any more.
bool discard_workflow_draft(Database& database, const std::string& id);

struct PlannedMission {
  MissionRecord mission;
  DelegationStart start;
};
struct LaunchedWorkflow {
  WorkflowDraftRecord draft;
  std::vector<PlannedMission> missions;  // as they are now
};
// All missions begin, or nothing changes. Throws Failure when the draft isn't any more what `draft`
// says.
LaunchedWorkflow launch_workflow(Database& database, WorkflowDraftRecord draft,
                                 const std::string& workflow_id,
                                 std::vector<PlannedMission> missions);

}  // namespace brask::ledger
