// Working trees for agents that work in the background. They lie in ".brask-worktrees" of the
// checkout that they were made from, each on a branch of its own, and git is told to take no notice
// of them there.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/fair_mutex.h"

namespace brask {

struct WorkerWorktree {
  std::string id;  // the name of its directory
  std::string path;
  std::string branch;
  std::string base_commit;
  std::string root;  // the checkout that it was made from
};

// What somebody would like. A name that is taken gets a number.
struct WorkerWorktreeWish {
  std::string place;  // anywhere in the checkout
  std::string worker_id;
  std::optional<std::string> branch;    // any text that says what it is for
  std::optional<std::string> base_ref;  // HEAD otherwise
};

// For any number of tasks. Changes to one repository wait for each other.
class WorkerWorktrees {
 public:
  // Throws Failure.
  WorkerWorktree create(const WorkerWorktreeWish& wish);
  // With all that isn't committed, and with the branch, unless the user has that checked out. What
  // is gone already doesn't matter. Throws Failure when any of it stays, such as a working tree
  // that somebody has locked.
  void remove(const WorkerWorktree& worktree);

 private:
  KeyedMutex<std::string> repositories_;
};

struct WorktreeDifferences {
  std::vector<std::string> files;  // sorted
  std::string statistics;          // for people
};
// What a directory of a working tree has since the base, committed or not; without one, since it
// left the branch of the main checkout. Throws Failure when there is no such directory.
WorktreeDifferences worktree_differences(const std::string& worktree,
                                         const std::optional<std::string>& base);

// "brask/fix-login-bug" for "Fix login bug!"; of the id when the text says nothing.
std::string worker_branch_name(std::string_view text, std::string_view worker_id);
// "wt-my-worker" for "My Worker".
std::string worker_worktree_id(std::string_view worker_id);

}  // namespace brask
