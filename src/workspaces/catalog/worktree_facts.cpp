/*
 * Asks git for the list of working trees and picks out the one at the given root, to tell its
 * branch and its main tree. Every failure ends in null, so callers need no error handling.
 */
#include "workspaces/catalog/worktree_facts.h"

#include <algorithm>
#include <chrono>

#include "base/files/canonical_text.h"
#include "base/git/run_git.h"
#include "base/git/worktree_list.h"
#include "base/json/only_filled.h"
#include "base/log/log.h"

namespace brask {

Json look_at_worktree(const std::filesystem::path& root) {
  std::error_code error;
  // A linked tree has a file of this name, a main one usually a directory; either will do.
  if (!std::filesystem::exists(root / ".git", error)) return {};
  try {
    const Output output =
        run_git(root, kListWorktrees, {.shell_path = false, .time = std::chrono::seconds(5)});
    if (!output.status.success()) return {};
    const auto all = read_worktree_list(root, output.text);
    // Git remembers where they were made, from where links may lead by now.
    const auto own = std::ranges::find_if(all, [&](const GitWorktreeInfo& it) {
      return it.path == root || canonical_text(it.path) == root;
    });
    if (own == all.end()) return {};
    // Git lists the main tree first, and `own` was found, so front() exists.
    return only_filled({{"path", root.native()},
                        {"branch", own->branch},
                        {"mainRepoPath", canonical_text(all.front().path)},
                        {"isMain", own->is_main}});
  } catch (const std::exception& failure) {
    log_warning("workspaces",
                "Can't look at the working tree " + root.string() + ": " + failure.what());
    return {};
  }
}

}  // namespace brask
