// The Chief's rounds: he looks at all that goes on and tells the user what needs a decision.
#pragma once

#include "work/chief/ledger/chief_store.h"
#include "work/chief/records/overview.h"

namespace brask {

struct PatrolOutcome {
  std::vector<ProactiveAlert> alerts;  // that the user doesn't know yet
  std::uint64_t auto_resolved = 0;
};
// Throws Failure.
PatrolOutcome run_chief_patrol(ChiefStore& store);

}  // namespace brask
