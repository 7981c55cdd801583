// What has to happen to files of a workspace, so that they are again as a checkpoint has them.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>

#include "changes/checkpoints/checkpoint_records.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/undo/rollback_journal.h"

namespace brask {

struct CheckpointFiles {
  std::map<std::string, FileChange> changes;
  FilePaths settled;  // those that are as they were
  FilePaths ignored;  // new ones that git was to ignore then, which nobody removes for that
};

// What files held at that moment, as digest_of() has it, if they weren't as their commit had them.
// Whoever changes them right after it expects that, so nothing is lost that was saved meanwhile.
std::map<std::string_view, std::string> uncommitted_at(const CheckpointSnapshot& moment);

// What brings the files `only` back to the checkpoint `then`. `now` is a checkpoint of this very
// moment, and what it lacks is never touched: files of which the result says nothing can't be
// brought back. Changes nothing, and doesn't look what stands in the way of a file. Throws Failure.
CheckpointFiles files_of_checkpoint(const std::filesystem::path& workspace,
                                    const CheckpointSnapshot& then, const CheckpointSnapshot& now,
                                    FilePaths only);

}  // namespace brask
