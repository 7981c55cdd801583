/*
 * Looks up and removes registered working trees by a linear search over their ids, and
 * instantiates the record code of three types here.
 */
#include "changes/worktrees/worktree_records.h"

#include <algorithm>

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<SessionExecutionTarget>;
template struct RecordCode<WorktreeRegistry>;
template struct RecordCode<WorktreeSummary>;

// The pointer reaches into entries, so a change to that vector can leave it dangling.
const RegisteredWorktree* WorktreeRegistry::find(const std::string& id) const {
  const auto found = std::ranges::find(entries, id, &RegisteredWorktree::worktree_id);
  return found == entries.end() ? nullptr : &*found;
}

// A receipt is matched by its value, the worktree id, not by its key.
void WorktreeRegistry::forget(const std::set<std::string>& ids) {
  std::erase_if(entries, [&](const auto& it) { return ids.contains(it.worktree_id); });
  std::erase_if(request_receipts, [&](const auto& it) { return ids.contains(it.second); });
}

}  // namespace brask
