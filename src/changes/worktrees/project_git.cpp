#include "changes/worktrees/project_git.h"

#include <filesystem>

#include "base/async/cancel.h"
#include "base/files/canonical_text.h"
#include "base/files/entries_in.h"
#include "base/files/own_place.h"
#include "base/git/apart_tree.h"
#include "base/git/crash_remains.h"
#include "base/git/git_error.h"
#include "base/git/trusted.h"
#include "base/json/json.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "changes/git/panel_git.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

Failure worktree_failure(const char* code, const std::string& message) {
  return Failure(write_json({{"code", code}, {"message", message}}));
}

Output project_git(const std::string& directory, std::vector<std::string> arguments,
                   const GitOptions& options) {
  try {
    return run_git(directory, std::move(arguments), options);
  } catch (const std::exception& error) {
    throw worktree_failure("git_failed", std::string("Failed to spawn git: ") + error.what());
  }
}

GitDirectories repository_around(const std::string& path) {
  const auto found = git_directories(canonical_text(path));
  if (!found) throw Failure("Not a git repository: " + path);
  return *found;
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

std::string free_branch(const std::string& root, std::string name) {
  const std::size_t slash = name.find('/');
  if (slash != name.npos && branch_exists(root, name.substr(0, slash))) name.insert(slash, "-work");
  return free_name(name, [&](const std::string& it) { return branch_exists(root, it); });
}

bool is_own_branch(std::string_view name) {
  return name.starts_with("brask/") || name.starts_with("brask-work/");
}

void keep_apart(const std::string& worktree) {
  if (is_missing(worktree)) return;
  attempt("changes",
          "The working tree " + worktree + " has its stash and its settings in common with others",
          [&] { set_apart(canonical_text(worktree)); });  // not every file system has links
}

std::optional<std::string> add_worktree(const std::string& root, const std::string& path,
                                        const std::string& commit,
                                        const std::optional<std::string>& branch) {
  remove_crash_remains(root);
  forget_apart_trees(root);
  const bool was_there = !is_missing(path);
  const bool has_branch = branch && branch_exists(root, *branch);
  const TreeInTheMaking record(path);
  const Output added = project_git(root,
                                   {"-c", "core.hooksPath=" + PanelGit(root).own_hooks(),
                                    "worktree", "add", "--", path, has_branch ? *branch : commit},
                                   {.changes = true, .runs = ItsPrograms::all});
  const CancelShield shield;
  const auto reason = [](const Output& output) {
    const std::string complaint = git_complaint(output);
    return complaint.empty() ? output.status.describe() : complaint;
  };
  if (!added.status.success() && (was_there || is_missing(path + "/.git"))) return reason(added);
  trust(path);  // it may have no files by which git's work there would show
  if (!added.status.success()) {
    // Git ends as its post-checkout hook does, when all is made already.
    const Output state = project_git(path, {"status", "--porcelain", "--untracked-files=no"});
    if (!state.status.success() || !state.text.empty()) {
      remove_worktree(root, path);
      return reason(added);
    }
    log_warning("changes",
                "Git made the working tree " + path + " and complained: " + reason(added));
  }
  if (branch && !has_branch) {
    const Output begun =
        project_git(path, {"switch", "--quiet", "--no-track", "-c", *branch}, kChanges);
    if (!begun.status.success()) {
      remove_worktree(root, path);
      return reason(begun);
    }
  }
  keep_apart(path);
  return std::nullopt;
}

void forget_missing_worktree(const std::string& root, const std::string& path) {
  const fs::path shared = repository_around(root).shared;
  for (const fs::path& it : entries_in(own_place(shared, "worktrees"))) {
    const fs::path own = own_place(it.parent_path(), it.filename());
    if (linked_top(own) == fs::path(path).lexically_normal() && !fs::exists(own / "locked")) {
      fs::remove_all(own);
    }
  }
  forget_apart_trees(root);
}

Output remove_worktree(const std::string& root, const std::string& path, Force force) {
  std::vector<std::string> arguments = {"worktree", "remove"};
  arguments.insert(arguments.end(), static_cast<std::size_t>(force), "--force");
  arguments.insert(arguments.end(), {"--", path});
  // Whoever removes it here knows of what is parked there.
  const auto git = is_missing(path) ? std::nullopt : git_directories(canonical_text(path));
  Output removed = project_git(root, std::move(arguments), kChanges);
  forget_apart_trees(root, git ? git->own.filename().native() : "");
  return removed;
}

}  // namespace brask
