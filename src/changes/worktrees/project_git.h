// Git in a project whose working trees we manage.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/failure.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"

namespace brask {

// Where working trees of workers lie, and nobody else's.
inline constexpr const char* kWorkerFolder = ".brask-worktrees";

// A failure whose text is JSON: the code is for the application, the message for people.
Failure worktree_failure(const char* code, const std::string& message);

// For commands that change the repository; and for those that write what git itself doesn't wait
// for, such as files of a working tree and settings, or so much that one wait for all is quicker.
inline const GitOptions kChanges{.changes = true},
    kWritesFiles{.changes = true, .fills_tree = true};

// What git wrote and how it ended, well or not.
Output project_git(const std::string& directory, std::vector<std::string> arguments,
                   const GitOptions& options = {});

// Where git keeps what belongs to the working tree that a path is in. Asks no git; throws Failure
// outside of any.
GitDirectories repository_around(const std::string& path);

// Whoever names branches of the repository around a path, or removes working trees there, waits
// here for others who do. To be held for moments: never while hooks of the user's may run.
KeyedMutex<std::string>::Held lock_repository(const std::string& path);

// What git may start in a project when we work there ourselves, and nobody is there to be asked:
// before the user's yes (base/git/trusted.h) no hooks, and only in a cage what its settings name.
ItsPrograms programs_unasked(const std::string& project);
// Why that has failed: some filters and signatures don't work in a cage. Then the text is that by
// which the application asks for the yes.
std::string reason_unasked(const std::string& project, std::string reason);

// The top of the working tree that a path is in.
std::string project_root(const std::string& path);

bool branch_exists(const std::string& root, const std::string& branch);

// The name of a new branch, such as "brask/fix-login", or the next that isn't taken. Where a branch
// has the name of its first part, git has no room below that: then it is "brask-work/fix-login".
std::string free_branch(const std::string& root, std::string name);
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

// The name, or else with the first number from 2 on with which it isn't taken.
std::string free_name(const std::string& name, const auto& is_taken) {
  std::string free = name;
  for (int number = 2; is_taken(free); ++number) free = name + "-" + std::to_string(number);
  return free;
}

}  // namespace brask
