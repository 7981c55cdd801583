// What has to happen to files of a workspace, so that they are again as a checkpoint has them.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>

#include "changes/checkpoints/checkpoint_records.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/undo/rollback_journal.h"

namespace brask {

struct CheckpointFiles {
  std::map<std::string, FileChange> changes;
  FilePaths settled;  // those that are as they were
  FilePaths ignored;  // new ones that git was to ignore then, which nobody removes for that
};

// For whoever changes files right after that moment: takes a path there and the digest of what was
// found, and expects that, if it's what the moment has. So nothing is lost that was saved
// meanwhile.
using ExpectFile = std::function<decltype(FileChange::is_expected)(const std::string& path,
                                                                   const std::string& held)>;
ExpectFile expect_as_of(const CheckpointSnapshot& now);

// What brings the files `only` back to the checkpoint `then`. `now` is a checkpoint of this very
// moment, and what it lacks is never touched: files of which the result says nothing can't be
// brought back. Changes nothing, and doesn't look what stands in the way of a file. Throws Failure.
CheckpointFiles files_of_checkpoint(const std::filesystem::path& workspace,
                                    const CheckpointSnapshot& then, const CheckpointSnapshot& now,
                                    FilePaths only);

}  // namespace brask
