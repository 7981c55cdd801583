// What agents have done to the files of a workspace in turns that are to be gone, and how to take
// it back.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"
#include "changes/review/review_store.h"
#include "changes/rewind/restore_plan.h"

namespace brask {

// The workspace right before a turn and right behind it.
struct CapturedTurn {
  std::uint64_t index = 0;
  CheckpointSnapshot before;
  CheckpointSnapshot after;
};

// A recorded edit of a file in the workspace.
struct RetiredEdit {
  std::filesystem::path place;
  OperationRecord operation;
  // Where what it held is kept. Empty when there was no file.
  std::filesystem::path before;
  std::filesystem::path after;
  bool was_executable = false;
};

// Gives every file that was changed in these turns what it held before the first of them. `now` is
// a checkpoint of this moment. What the user has changed in between or since is no agent's: then
// this throws a Failure. Changes nothing.
RestorePlan plan_rollback(const std::filesystem::path& workspace,
                          const std::vector<CapturedTurn>& turns, const CheckpointSnapshot& now,
                          std::vector<RetiredEdit> edits);

}  // namespace brask
