/*
 * Tells whether the mandate of a mission's delegation, or of one of its workers, has hearers that
 * are here only. One such mandate decides for the whole mission.
 */
#include "work/chief/ledger/local_missions.h"

#include <algorithm>

#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/worker_ledger.h"

namespace brask {

bool is_for_here(ChiefStore& store, const std::string& mission) {
  const auto is_here = [](const WorkerMandate& it) { return it.wish.hearers().are_here_only(); };
  const auto mandate = store.read(ledger::delegation_mandate, mission);
  return (mandate && is_here(*mandate)) ||
         std::ranges::any_of(store.read(ledger::list_workers_for_mission, mission), is_here,
                             &WorkerRunRecord::mandate);
}

}  // namespace brask
