#include "workspaces/catalog/worktree_facts.h"

#include <algorithm>
#include <chrono>

#include "base/files/canonical_text.h"
#include "base/git/run_git.h"
#include "base/git/worktree_list.h"
#include "base/json/record_code.h"
#include "base/log/log.h"

template struct brask::RecordCode<brask::WorktreeFacts>;

namespace brask {

std::optional<WorktreeFacts> look_at_worktree(const std::filesystem::path& root) {
  std::error_code error;
  if (!std::filesystem::exists(root / ".git", error)) return std::nullopt;
  try {
    const Output output =
        run_git(root, kListWorktrees, {.shell_path = false, .time = std::chrono::seconds(5)});
    if (!output.status.success()) return std::nullopt;
    const auto all = read_worktree_list(root, output.text);
    // Git remembers where they were made, from where links may lead by now.
    const auto own = std::ranges::find_if(all, [&](const GitWorktreeInfo& it) {
      return it.path == root || canonical_text(it.path) == root;
    });
    if (own == all.end()) return std::nullopt;
    return WorktreeFacts{.path = root,
                         .branch = own->branch,
                         .main_repo_path = canonical_text(all.front().path),
                         .is_main = own->is_main};
  } catch (const std::exception& failure) {
    log_warning("workspaces",
                "Can't look at the working tree " + root.string() + ": " + failure.what());
    return std::nullopt;
  }
}

}  // namespace brask
