// What has to happen to the files of a workspace, so that they are again as a checkpoint has them.
#pragma once

#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"
#include "changes/rewind/rollback_journal.h"

namespace brask {

struct RestorePlan {
  std::vector<FileChange> changes;
  std::vector<std::string> restored;  // the files that get their old content
  std::vector<std::string> removed;   // and those that go
  // Those that stay as they are, though the checkpoint has them in another way, since nothing has
  // kept what they hold now; and those written since then of which there is no checkpoint at all.
  std::vector<std::string> left;
  // Files that differ between the checkpoints and need no change of their own: they go with a
  // directory, or are on disk as they were, or git was to ignore them then.
  std::set<std::string, std::less<>> settled = {};
};

// `now` is a checkpoint of this very moment. What it left out is never touched, and neither is what
// the other has left out, or was to be ignored then: nobody could bring it back. Changes nothing.
// Throws Failure.
// With `only`, it's about these files, and all others count as somebody else's. With `removable`,
// no other file goes.
RestorePlan plan_restore(const std::filesystem::path& workspace, const CheckpointSnapshot& then,
                         const CheckpointSnapshot& now,
                         const std::set<std::string, std::less<>>* only = nullptr,
                         const std::set<std::string, std::less<>>* removable = nullptr);

}  // namespace brask
