/*
 * Takes one look at the open missions, delegations and workers and finds where delegations of
 * different assistants work in the same directory. The normalized path is the key of each group,
 * and a hash of that key gives the conflict's thread id, so the same directory leads to the same
 * thread on every round.
 */
#include "work/chief/coordinator/scene.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "work/chief/ledger/delegation_ledger.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/worker_ledger.h"

namespace brask {

Scene::Scene(ChiefStore& store) {
  store.look([&](Database& database) {
    missions = ledger::list_missions(database, false);
    delegations = ledger::list_delegations(database, false);
    workers = ledger::list_workers(database, false);
  });
}

// The pairs point into `missions` and `delegations`, so the Scene must outlive the result and
// neither list may change meanwhile.
std::map<std::string, Scene::Pairs> Scene::shared_directories() const {
  std::map<std::string, Pairs> groups;
  for (const DelegationRecord& it : delegations) {
    const auto mission = std::ranges::find(missions, it.mission_id, &MissionRecord::id);
    if (!is_live(it.status) || mission == missions.end()) continue;
    const std::string directory = normalize_conflict_dir(mission->workspace_path.value_or(""));
    if (!directory.empty()) groups[directory].emplace_back(&it, &*mission);
  }
  // Those of one assistant, or of one workflow, know of each other.
  std::erase_if(groups, [](const auto& group) {
    std::set<std::string> assistants;
    std::set<std::optional<std::string>> workflows;
    for (const auto& [delegation, mission] : group.second) {
      assistants.insert(delegation->target_assistant_id);
      workflows.insert(mission->workflow_id);
    }
    // A lone workflow counts only if it's set: two missions with none give the set {nullopt}, of
    // size 1, and their group stays.
    return assistants.size() < 2 || (workflows.size() == 1 && *workflows.begin());
  });
  return groups;
}

// Backslashes are turned before the end is cut, so "C:\work\" gives "C:/work". Case is kept:
// "/Repo" and "/repo" are two directories here.
std::string normalize_conflict_dir(std::string_view path) {
  std::string directory(trim(path));
  std::ranges::replace(directory, '\\', '/');
  directory.resize(without_slashes_at_end(directory).size());
  return directory;
}

std::string thread_of_scope(const std::string& conflict) {
  return "thr_conflict_" + sha256_hex(conflict, 12);
}
std::string thread_of_directory(const std::string& directory) {
  return "thr_dir_conflict_" + sha256_hex(directory, 12);
}

std::set<std::string> conflict_threads(const Scene& scene,
                                       const std::map<std::string, WriteConflict>& conflicts) {
  std::set<std::string> threads;
  for (const auto& shared : scene.shared_directories()) {
    threads.insert(thread_of_directory(shared.first));
  }
  for (const auto& conflict : conflicts) threads.insert(thread_of_scope(conflict.first));
  return threads;
}

}  // namespace brask
