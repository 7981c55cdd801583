// What the turns that go have left in git beside commits: branches and tags, what is parked, and
// what is staged.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "base/git/parked.h"
#include "changes/rewind/restore_plan.h"
#include "changes/rewind/retired_work.h"

namespace brask {

// The branches and tags that commands of the turns have made, moved or deleted, by what a user may
// call them, and how he takes that back. Commits on the current branch take nothing away, and
// aren't told here.
Reasons changed_names(const CheckpointSnapshot& then, const CheckpointSnapshot& now,
                      const RetiredWork& work);

// What was parked then, or others have parked since, and commands of the turns have taken from the
// stash.
Parked taken_from_stash(const CheckpointSnapshot& then, const RetiredWork& work);

// Gives the index back what it had of files of which the turns have staged something else, or
// nothing. From what others have staged of files that have gone back the same is taken out; `stood`
// says what was in their places. To what is `left`, and why, comes what may still be staged.
// Whoever undoes the going back finds the rest in the directory `undo`. Throws Failure when git
// can't change it.
void tidy_index(const RetiredWork& work, const std::map<std::filesystem::path, FileState>& stood,
                std::map<std::string, std::string>& left, const std::filesystem::path& undo);

}  // namespace brask
