#include "changes/worktrees/project_git.h"

#include <filesystem>

#include "base/git/git_error.h"
#include "base/json/json.h"
#include "base/text/trim.h"
#include "changes/git/panel_git.h"
#include "settings/workspace_keys.h"

namespace brask {

Failure worktree_failure(const char* code, const std::string& message) {
  return Failure(write_json({{"code", code}, {"message", message}}));
}

Output project_git(const std::string& directory, std::vector<std::string> arguments, bool changes) {
  try {
    return run_git(directory, std::move(arguments), {.changes = changes});
  } catch (const std::exception& error) {
    throw worktree_failure("git_failed", std::string("Failed to spawn git: ") + error.what());
  }
}

std::string project_root(const std::string& path) {
  if (is_missing(path)) throw worktree_failure("invalid_path", "Path does not exist: " + path);
  const Output top = project_git(path, {"rev-parse", "--show-toplevel"});
  if (top.status.success()) return canonical_workspace_root_norm(trim(top.text));
  const std::string complaint = git_complaint(top);
  if (is_ownership_refusal(complaint)) throw worktree_failure("repository_untrusted", complaint);
  throw worktree_failure("not_git_repository",
                         complaint.empty() ? "Not a git repository: " + path : complaint);
}

bool branch_exists(const std::string& root, const std::string& branch) {
  return project_git(root, {"show-ref", "--verify", "--quiet", "refs/heads/" + branch})
      .status.success();
}

}  // namespace brask
