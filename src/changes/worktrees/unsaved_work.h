// What would be lost with a working tree.
#pragma once

#include <string>

namespace brask {

// Each says yes when git can't tell.

// Whether a working tree has commits that no branch and no tag holds.
bool has_loose_commits(const std::string& worktree);

// Whether it differs from its commit, also in files that git was told to take for unchanged.
bool has_changes(const std::string& worktree);

// Whether there are files that git ignores, such as ".env". What programs make anew by themselves
// doesn't count: "node_modules", and directories that are marked as a cache.
bool has_ignored_files(const std::string& worktree);

// Any of these. Not when there is no directory.
bool has_unsaved_work(const std::string& worktree);

}  // namespace brask
