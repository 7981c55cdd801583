// All that is worth showing of the Chief's database at once.
#pragma once

#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

struct OverviewRuns {
  OverviewTotals totals;
  std::vector<MissionRecord> missions;
  std::vector<WorkerRunRecord> workers;
  std::vector<DelegationRecord> delegations;
  std::vector<ApprovalItem> pending_approvals;
  std::vector<ProactiveAlert> active_alerts;
  std::vector<ActiveThreadEntry> active_threads;
};
// Everything that is open, with what it builds on, and as much of the latest that is over as fits
// into 64 KiB; long texts are cut there. Or all there is of one mission, whole.
OverviewRuns read_overview(Database& database, const std::optional<std::string>& mission_id);

GlobalPoolStats read_pool_stats(Database& database);

// The beginning and the end of a text that has more bytes than that.
std::string text_preview(const std::string& text, std::size_t most);

}  // namespace brask::ledger
