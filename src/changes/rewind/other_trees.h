// Other working trees of the repository that lie in the workspace, such as those of workers. A
// command that goes through all files of the project finds theirs, too.
#pragma once

#include <vector>

#include "changes/checkpoints/checkpoint_store.h"
#include "changes/review/review_store.h"
#include "changes/rewind/restore_plan.h"
#include "changes/rewind/retired_work.h"
#include "changes/rewind/turn_cut.h"

namespace brask {

// Adds to a plan for the workspace what the turns that go have done in these trees, and names what
// stays there. `kept` is what was kept of the trees right before the tools of these turns; `target`
// is the checkpoint to which the workspace goes back.
void add_other_trees(const RetiredWork& work, const TurnCheckpointRecord& target,
                     const TurnCut& cut, const std::vector<TurnCheckpointRecord>& kept,
                     CheckpointStore& checkpoints, ReviewStore& reviews, RestorePlan& plan);

}  // namespace brask
