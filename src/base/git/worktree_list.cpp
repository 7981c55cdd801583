/*
 * Turns the zero-separated output of git into records, in git's order. A "worktree" line starts a
 * record and the lines after it fill the last one; unknown names, and the empty entry between two
 * trees, change nothing. At the end the path of the first record is corrected where no working
 * tree is found.
 */
#include "base/git/worktree_list.h"

#include "base/git/linked_tree.h"
#include "base/json/record_code.h"
#include "base/text/lines.h"

namespace brask {

namespace fs = std::filesystem;

template struct RecordCode<GitWorktreeInfo>;

namespace {

// What git calls the first working tree, when its files aren't there.
std::string first_seen_from(const fs::path& directory, const std::string& named) {
  // Outside of any repository git's word stays. From a linked tree the first one is sought by the
  // shared directory, which may find none.
  const auto here = git_around(directory);
  if (!here) return named;
  return here->is_first() ? here->top : first_tree(here->shared).value_or(named);
}

}  // namespace

std::vector<GitWorktreeInfo> read_worktree_list(const fs::path& directory,
                                                std::string_view output) {
  std::vector<GitWorktreeInfo> worktrees;
  while (!output.empty()) {
    // "branch refs/heads/main", or "locked" alone or with a reason.
    std::string_view value = take_until('\0', output);
    const std::string_view name = take_until(' ', value);
    if (name == "worktree") {
      // The list is still empty when `is_main` is worked out, so it is true for the first record
      // alone.
      worktrees.push_back({.path = std::string(value), .is_main = worktrees.empty()});
    }
    // Lines before the first "worktree" have no record to go to, and back() needs one.
    if (worktrees.empty()) continue;
    GitWorktreeInfo& worktree = worktrees.back();
    if (name == "HEAD") worktree.head = value;
    if (name == "locked") worktree.is_locked = true;
    if (name == "prunable") worktree.is_prunable = true;
    if (name == "branch") {
      constexpr std::string_view kBranches = "refs/heads/";
      if (value.starts_with(kBranches)) value.remove_prefix(kBranches.size());
      worktree.branch = value;
    }
  }
  if (!worktrees.empty()) {
    GitWorktreeInfo& first = worktrees.front();
    std::error_code error;
    // Git prints no HEAD line for a bare repository, and its path rightly has no ".git".
    const bool is_bare = first.head.empty();
    if (!is_bare && !fs::exists(fs::path(first.path) / ".git", error)) {
      first.path = first_seen_from(directory, first.path);
    }
  }
  return worktrees;
}

}  // namespace brask
