// What git merges into the user's files is there whole in the end, or not at all. Git itself leaves
// half of it where the disk is full, a filter fails or all programs are ended.
#pragma once

#include <filesystem>
#include <string>

#include "base/git/crash_remains.h"
#include "changes/worktrees/merge_preview.h"

namespace brask {

// To be called before git merges a commit into what is checked out there, with the lock of the tree
// and nothing in the way (files_in_the_way). It is on record from then on.
UnfinishedTree begin_merge(const std::filesystem::path& top, const MergePreview& merge,
                           const std::string& source);

// Git has ended. What it has written of a merge that it hasn't committed becomes as it was, and so
// does what it has staged. What somebody else has written there since stays. Never fails: what
// can't be put back yet stays on record.
void end_merge(const UnfinishedTree& begun);

// Does the same for merges that nobody has ended, in that working tree or in all.
void end_left_merges(const std::filesystem::path& top = {});

}  // namespace brask
