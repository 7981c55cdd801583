// Makes working trees of ours, those of chats and workers alike, and removes them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// Where working trees of workers lie, and nobody else's.
inline constexpr const char* kWorkerFolder = ".brask-worktrees";

// Whether we have given a branch that name.
bool is_own_branch(std::string_view name);

// Makes a working tree at a place where nothing is yet, and sets it apart (base/git/apart_tree). It
// begins at a commit, or on a branch that is there. A new branch gets the next free name, which
// comes back. Only hooks of the project itself run. One that complains afterwards changes nothing.
// Where the tree isn't whole, or gets no branch, it goes again, and the Failure has git's reason. A
// new branch comes second: whose a working tree is can be told by its name, when a crash comes.
// When this is cancelled nothing is left, either. It locks the repository by itself.
std::optional<std::string> add_worktree(const std::string& root, const std::string& path,
                                        const std::string& start,
                                        std::optional<std::string> new_branch = {});

// Does for a working tree of ours what add_worktree() does for new ones: sets it apart, and notes
// from which it was made. An earlier version may have made it. Never fails.
void keep_apart(const std::string& worktree, const std::string& from);

// Removes a working tree, also with work in it unless `force` says no. Gives the reason when it
// stays, as one does that somebody has locked. Where its directory is gone, git forgets that one
// alone: all others stay known, also those of the user that git doesn't find, since they were moved
// or their disk is out. None of its hooks runs: where the settings name a folder of the tree, they
// are its branch's.
std::optional<std::string> remove_worktree(const std::string& root, const std::string& path,
                                           bool force = true);

// Removes a working tree with all that is in it, and a branch, unless that is checked out
// elsewhere. What is gone already doesn't matter. Throws Failure when the tree or the branch stays.
// Files of a worker's tree that can't be removed stay under another name, and only the log says so.
void remove_with_branch(const std::string& root, const std::string& path,
                        const std::string& branch);

// The branch that a working tree of ours was to get or to lose when a daemon died, which may have
// left them apart. Its folder may be gone.
std::string half_done_branch(const std::string& root, const std::string& path);

// The name, or else with the first number from 2 on with which it isn't taken.
std::string free_name(const std::string& name, const auto& is_taken) {
  std::string free = name;
  for (int number = 2; is_taken(free); ++number) free = name + "-" + std::to_string(number);
  return free;
}

}  // namespace brask
