// What would be lost with a working tree. When git can't tell, there is something.
#pragma once

#include <string>
#include <vector>

namespace brask {

// Whether a working tree has commits that no branch and no tag holds.
bool has_loose_commits(const std::string& worktree);

// Whether a working tree differs from its commit, also in files that git was told to take for
// unchanged.
bool has_changes(const std::string& worktree);

// The files that git ignores, such as ".env", and directories of nothing else. What programs make
// anew by themselves doesn't count: "node_modules", and directories that are marked as a cache.
std::vector<std::string> ignored_files(const std::string& worktree);

// Whether there is anything that a commit could take along.
bool has_uncommitted_files(const std::string& worktree);

// What no commit takes along: such ignored files, those that git was told to overlook, repositories
// that are no submodules, changes in submodules, and what is parked in a stash of the working
// tree's own. Where a commit has what it is built from, what builds leave doesn't count
// (`can_build`). Throws Failure when git can't tell.
std::vector<std::string> uncommittable_files(const std::string& worktree, bool can_build = false);

// Repositories in a working tree that git doesn't know as submodules. Throws Failure as well.
std::vector<std::string> inner_repositories(const std::string& worktree);

// Where the submodules of a working tree are in it, checked out or not.
std::vector<std::string> submodules_of(const std::string& worktree);

// Whether a submodule has anything that its remote lacks: its repository goes with the working
// tree.
bool has_work_in_submodules(const std::string& worktree);

// Whether a working tree has loose commits, changes or anything parked, or a submodule has any
// work. Not when it is gone.
bool has_work(const std::string& worktree);

// The same where ignored files count as well.
bool has_unsaved_work(const std::string& worktree);

}  // namespace brask
