#include "base/git/worktree_list.h"

#include "base/json/record_code.h"
#include "base/text/lines.h"

namespace brask {

template struct RecordCode<GitWorktreeInfo>;

std::vector<GitWorktreeInfo> read_worktree_list(std::string_view output) {
  std::vector<GitWorktreeInfo> worktrees;
  while (!output.empty()) {
    // "branch refs/heads/main", or "locked" alone or with a reason.
    std::string_view value = take_until('\0', output);
    const std::string_view name = take_until(' ', value);
    if (name == "worktree") {
      worktrees.push_back({.path = std::string(value), .is_main = worktrees.empty()});
    }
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
  return worktrees;
}

}  // namespace brask
