#include "changes/worktrees/add_worktree.h"

#include <filesystem>
#include <vector>

#include "base/async/wait.h"
#include "base/files/canonical_text.h"
#include "base/files/drive_answers.h"
#include "base/files/entries_in.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/apart_tree.h"
#include "base/git/crash_remains.h"
#include "base/git/git_error.h"
#include "base/git/git_index.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "changes/git/panel_git.h"
#include "changes/worktrees/project_git.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace fs = std::filesystem;

bool is_own_branch(std::string_view name) {
  return name.starts_with("brask/") || name.starts_with("brask-work/");
}

void keep_apart(const std::string& worktree, const std::string& from) {
  if (is_missing(worktree)) return;
  attempt("changes", "Nobody knows whose rules hold in " + worktree,
          [&] { note_made_from(worktree, from); });
  attempt("changes",
          "The working tree " + worktree + " has its stash and its settings in common with others",
          [&] {  // not every file system has links
            if (may_set_apart(repository_around(from).shared)) set_apart(canonical_text(worktree));
          });
}

namespace {

// In git's directory of a tree, while its branch comes or goes: the name of that.
constexpr const char* kHalfDone = "brask-branch";

// Ends the name of what was a worker's tree, while its files go.
constexpr const char* kRemains = ".brask-removed";

// By what an archive notes there git might find another folder than we do.
std::vector<fs::path> directories_of(const std::string& root, const std::string& path) {
  std::vector<fs::path> found;
  for (const fs::path& it : entries_in(own_place(repository_around(root).shared, "worktrees"))) {
    const fs::path own = own_place(it.parent_path(), it.filename());
    if (linked_top(own) == fs::path(path).lexically_normal()) found.push_back(own);
  }
  return found;
}

// The name of a new branch, such as "brask/fix-login", or the next that isn't taken. Where a branch
// has the name of its first part, git has no room below that: then it is "brask-work/fix-login".
std::string free_branch(const std::string& root, std::string name) {
  const std::size_t slash = name.find('/');
  if (slash != name.npos && branch_exists(root, name.substr(0, slash))) name.insert(slash, "-work");
  return free_name(name, [&](const std::string& it) { return branch_exists(root, it); });
}

}  // namespace

std::optional<std::string> add_worktree(const std::string& root, const std::string& path,
                                        const std::string& start,
                                        std::optional<std::string> new_branch) {
  require_answers(places_of_trees(root, true));
  {
    const auto turn = lock_repository(root);
    remove_crash_remains(root);
    forget_apart_trees(root);
  }
  const ItsPrograms runs = programs_unasked(root);
  const std::string hooks = runs == ItsPrograms::all ? PanelGit(root).own_hooks() : "/dev/null";
  const TreeInTheMaking record(path);
  // A cage opens to what is there.
  if (!fs::create_directories(path) && !fs::is_empty(path)) throw Failure(path + " isn't empty");
  try {
    const Output added =
        try_git(root, {"-c", "core.hooksPath=" + hooks, "worktree", "add", "--", path, start},
                {.changes = true, .runs = runs, .writes = {path}});
    const CancelShield shield;
    const auto reason = [&](const Output& output) {
      const std::string complaint = git_complaint(output);
      return reason_unasked(root, complaint.empty() ? output.status.describe() : complaint);
    };
    if (!added.status.success()) {
      // Git ends as its post-checkout hook does, when all is made already.
      const bool is_made = !is_missing(path + "/.git");
      const Output state = is_made ? try_git(path, {"status", "--porcelain", "-uno"}) : added;
      if (!state.status.success() || !state.text.empty()) throw Failure(reason(added));
      log_warning("changes",
                  "Git made the working tree " + path + " and complained: " + reason(added));
    }
    if (new_branch) {
      const auto turn = lock_repository(root);
      new_branch = free_branch(root, *new_branch);
      const fs::path note = repository_around(path).own / kHalfDone;
      replace_file(note, *new_branch);
      const Output begun =
          try_git(path, {"switch", "--quiet", "--no-track", "-c", *new_branch}, kChanges);
      if (!begun.status.success()) throw Failure(reason(begun));
      fs::remove(note);
    }
  } catch (...) {
    const CancelShield shield;
    const auto turn = lock_repository(root);
    // Git that was cancelled ends behind our back, and may still write for a moment.
    for (int tries = 50; remove_worktree(root, path) && tries > 0; --tries) {
      sleep_for(std::chrono::milliseconds(100));
      std::error_code is_in_use;
      fs::remove_all(path, is_in_use);
    }
    throw;
  }
  const CancelShield shield;
  keep_apart(path, root);
  return new_branch;
}

std::optional<std::string> remove_worktree(const std::string& root, const std::string& path,
                                           bool force) {
  // Git has locked it itself.
  const auto is_half_made = [](const fs::path& own) {
    return trim(readable_file(own / "locked").value_or("")) == "initializing";
  };
  std::optional<std::string> reason;
  std::string unwanted;
  const auto known = directories_of(root, path);
  const fs::path around = fs::path(path).parent_path();
  const bool is_workers = around.filename() == kWorkerFolder;
  if (force && is_workers && known.size() == 1 && !fs::exists(known[0] / "locked")) {
    // Git takes one file after the other, and what a crash leaves would count as his work.
    std::error_code stays;
    fs::rename(path, path + kRemains, stays);
    if (!stays) unwanted = known[0].filename();
  }
  if (is_missing(path)) {
    for (const fs::path& own : known) {
      if (fs::exists(own / "locked") && !is_half_made(own)) {
        reason = "somebody has locked it";
      } else {
        fs::remove_all(own);
      }
    }
  } else {
    const auto tree = named_directories(canonical_text(path));
    std::vector<std::string> arguments = {"worktree", "remove"};
    // It removes none that has submodules, unless it is forced to.
    if (force || (tree && !submodules_in(tree->own).empty())) arguments.emplace_back("--force");
    if (tree && is_half_made(tree->own)) arguments.emplace_back("--force");
    arguments.insert(arguments.end(), {"--", path});
    const Output removed = try_git(root, std::move(arguments), {.changes = true, .writes = {path}});
    // In its cage git leaves the folder itself, which is empty then.
    std::error_code has_files;
    if (!removed.status.success() && !fs::remove(path, has_files)) reason = git_complaint(removed);
    // Whoever removes it here knows of what is parked there.
    if (tree) unwanted = tree->own.filename();
  }
  forget_apart_trees(root, unwanted);
  if (is_workers) {
    for (const fs::path& it : entries_in(around)) {
      if (it.extension() != kRemains) continue;
      attempt("changes", "Files of a worker stay", [&] { fs::remove_all(it); });
    }
    std::error_code is_in_use;  // by others
    fs::remove(around, is_in_use);
  }
  return reason;
}

std::string half_done_branch(const std::string& root, const std::string& path) {
  const auto own = directories_of(root, path);
  return own.empty() ? "" : readable_file(own[0] / kHalfDone).value_or("");
}

void remove_with_branch(const std::string& root, const std::string& path,
                        const std::string& branch) {
  const auto remove_branch = [&] { git(root, {"branch", "-D", "--", branch}, kChanges); };
  // It goes first where it can: whoever is killed in between leaves a working tree, and the next
  // one looks for these. Nobody would look for a branch alone.
  const fs::path top = canonical_text(path);
  const auto tree = is_missing(path) ? std::nullopt : git_directories(top);
  if (tree && tree->top == top && !tree->is_first() && tree->branch() == branch &&
      !fs::exists(tree->own / "locked")) {
    attempt("changes", "The branch " + branch + " goes after its working tree", [&] {
      replace_file(tree->own / kHalfDone, branch);
      git(path, {"update-ref", "--no-deref", "HEAD", "HEAD"}, kChanges);
      remove_branch();
    });
  }
  const auto reason = remove_worktree(root, path);
  // What git refuses to remove is there for somebody.
  if (reason && !is_missing(path)) {
    throw Failure(fill_in("The working tree {} stays: {}", path, *reason));
  }
  // The user may be at work on the branch. When it went before, another worker may have its name.
  const std::string ref = "refs/heads/" + branch;
  if (git(root, {"for-each-ref", "--format=%(refname)%(worktreepath)", ref}) != ref) return;
  or_say(fill_in("Worktree removed, but branch {} could not be deleted", branch), remove_branch);
}

}  // namespace brask
