// Which workers may begin. Those that write in one repository at the same time do so at different
// places, and there are only so many.
#pragma once

#include <map>

#include "work/chief/ledger/chief_store.h"
#include "work/chief/records/workers.h"

namespace brask {

struct ClaimedWorker {
  WorkerRunRecord run;
  std::optional<std::string> workspace_path;  // the mission's
};
// Takes all that may begin now, the oldest first. Whoever has claimed one is to start it, or gives
// it back.
std::vector<ClaimedWorker> claim_runnable_workers(ChiefStore& store);
// A run or a delegation that this process has claimed and couldn't start. It waits again.
void give_back(ChiefStore& store, const std::string& id);

// A worker who writes.
struct WriteOwner {
  std::string worker_id;
  std::string lead_assistant_id;
  std::optional<std::string> item_id;
};
struct WriteConflict {
  WriteOwner first, second;
  std::filesystem::path repository;
  std::string path;
};
// Pairs of workers who work or want to, and can't do so together, by keys that say who and where.
std::map<std::string, WriteConflict> find_write_conflicts(ChiefStore& store);

}  // namespace brask
