// Scene: all that is going on under the Chief, and where it may collide.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "work/chief/ledger/chief_store.h"
#include "work/chief/ledger/worker_claims.h"
#include "work/chief/records/delegations.h"
#include "work/chief/records/missions.h"

namespace brask {

struct Scene {
  explicit Scene(ChiefStore& store);

  std::vector<MissionRecord> missions;        // that are open
  std::vector<DelegationRecord> delegations;  // that aren't over
  std::vector<WorkerRunRecord> workers;       // the same

  // Delegations that work in one directory, and don't know of each other.
  using Pairs = std::vector<std::pair<const DelegationRecord*, const MissionRecord*>>;
  std::map<std::string, Pairs> shared_directories() const;
};

// "/repo" for " \repo/ ". Empty when it names none.
std::string normalize_conflict_dir(std::string_view path);

// A conflict has a thread in the Chief's ledger for as long as it goes on. `conflict` is a key of
// what find_write_conflicts() gives.
std::string thread_of_scope(const std::string& conflict);
std::string thread_of_directory(const std::string& directory);
// Those of the conflicts that there are now.
std::set<std::string> conflict_threads(const Scene& scene,
                                       const std::map<std::string, WriteConflict>& conflicts);

}  // namespace brask
