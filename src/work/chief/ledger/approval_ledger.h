// What waits for the user's decision, in the Chief's database. A decision is claimed, carried out
// and then finished, so that nobody carries it out twice, and a crash meanwhile is known.
#pragma once

#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

std::optional<ApprovalItem> find_approval(Database& database, const std::string& id);
// All approvals of a status, the oldest first; without one the latest hundred.
std::vector<ApprovalItem> list_approvals(Database& database,
                                         const std::optional<ApprovalStatus>& status);

// Gives the approval as it was. Nothing when somebody else has it, it is decided, or its worker
// still works.
std::optional<ApprovalItem> claim_approval(Database& database, const std::string& id,
                                           const std::string& epoch);
// The branch is merged: from now on that is true whatever happens. Throws Failure when the claim is
// lost.
void checkpoint_merge(Database& database, const std::string& id, const std::string& epoch,
                      const std::string& commit);

struct FinishedApproval {
  ApprovalItem approval;  // in its new state
  std::optional<WorkerRunStatus> worker_status = {};
  std::optional<WorkerRunRecord> next_run = {};  // in place of the worker's
  std::optional<ApprovalItem> follow_up = {};
};
// Throws Failure when the claim is lost.
void finish_approval(Database& database, const FinishedApproval& finished);

}  // namespace brask::ledger
