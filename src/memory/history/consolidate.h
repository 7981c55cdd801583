// What a consolidation changes: what says nearly the same becomes one entry, and of too many that
// belong to single tasks the oldest go.
#pragma once

#include <map>
#include <set>
#include <string>

#include "memory/files/scope_files.h"

namespace brask {

struct ConsolidationPlan {
  std::map<std::string, std::string> merged;  // an entry, and the one that stays in its place
  std::set<std::string> pruned;
};

// Nothing becomes of those that are to be left alone.
ConsolidationPlan plan_consolidation(const ScopeFiles& scope,
                                     const std::set<std::string>& left_alone = {});

}  // namespace brask
