// What would be lost with a working tree.
#pragma once

#include <string>
#include <vector>

namespace brask {

// When git can't tell, there is something.

// Whether a working tree has commits that no branch and no tag holds.
bool has_loose_commits(const std::string& worktree);

// Whether it differs from its commit, also in files that git was told to take for unchanged.
bool has_changes(const std::string& worktree);

// The files that git ignores, such as ".env", and directories of nothing else. What programs make
// anew by themselves doesn't count: "node_modules", and directories that are marked as a cache.
std::vector<std::string> ignored_files(const std::string& worktree);

// Any of these. Not when there is no directory.
bool has_unsaved_work(const std::string& worktree);

}  // namespace brask
