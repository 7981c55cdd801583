// Missions that an assistant works on alone, in the Chief's database, and telling the Chief what
// they have come to.
#pragma once

#include "work/chief/ledger/worker_ledger.h"

namespace brask::ledger {

std::optional<DelegationRecord> find_delegation(Database& database, const std::string& id);
// The latest change first.
std::vector<DelegationRecord> list_delegations(Database& database, bool include_finished);

// The directories of projects that a session still has orders for.
std::vector<std::string> list_ordered_projects(Database& database, const std::string& session_id);

struct ClaimedDelegation {
  DelegationRecord delegation;
  std::optional<std::string> workspace_path;  // the mission's
  WorkerMandate mandate;
};
// Takes all that may begin, the oldest first. Whoever has claimed one is to start it.
std::vector<ClaimedDelegation> claim_runnable_delegations(Database& database,
                                                          const std::string& epoch);

struct DelegationBinding {
  std::string target_workspace_id;
  std::optional<std::string> project_workspace_id;
  std::string session_id;
  std::string turn_id;
  std::string engine;
  bool reused_session = false;
};
// Says in which session an assistant works. Once only; false otherwise.
bool bind_delegation(Database& database, const std::string& id, const DelegationBinding& binding);

// An interrupted one waits for its turn again, and goes on in the session that it had. Throws
// Failure for any other.
void resume_delegation(Database& database, const std::string& id);

// False, and nothing changes, when the delegation is over or is in that state already; one that
// waits may wait for something else. Only one with a session can run, wait or be completed. Without
// a report the last one stays.
bool transition_delegation(Database& database, const std::string& id, DelegationStatus status,
                           const std::optional<std::string>& report);
// Nothing when that turn doesn't run for the delegation, or any more.
std::optional<ActivityReceipt> record_delegation_activity(Database& database, const std::string& id,
                                                          const std::string& session_id,
                                                          const std::string& turn_id,
                                                          const DelegationProgress& progress);
// False when the delegation has begun, or the user hasn't seen how it is to run now.
bool update_queued_execution(Database& database, const UpdateQueuedExecutionRequest& request);

// A delegation and all that belong to one workflow with it report to the Chief once: when one has
// failed, or all are completed. Missions that were cancelled don't count.
struct ChiefDelivery {
  std::string id;  // the same each time it is claimed
  ChiefDeliveryTarget target;
  std::vector<DelegationRecord> results;  // the oldest first
};
// Nothing when it isn't time, or another delegation has claimed it. Whoever has claimed it may do
// so again until it is settled.
std::optional<ChiefDelivery> claim_chief_delivery(Database& database, const std::string& id);
// The Chief has been told, or can't be.
void settle_chief_delivery(Database& database, const std::string& id);
// Delegations of which the Chief should have been told by now, of the latest ones that have ended.
std::vector<std::string> list_open_chief_deliveries(Database& database);
// One of those that are finished and belong to the same workflow as a mission: what was held up by
// the mission may now be due.
std::optional<std::string> find_finished_companion(Database& database,
                                                   const std::string& mission_id);

}  // namespace brask::ledger
