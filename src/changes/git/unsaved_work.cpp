/*
 * Tells what would go with a working tree if it were removed. The questions are answered from git
 * status, rev-list and the index, with look() running the commands. Where git fails, the yes-or-no
 * checks for commits and changes say yes, while all_files() throws, which ignored_files() turns
 * into an entry and its other callers pass on. has_work() joins the checks, has_unsaved_work()
 * adds ignored files, and for submodules the path leads back into has_unsaved_work(), so nested
 * ones are covered too.
 */
#include "changes/git/unsaved_work.h"

#include <algorithm>
#include <filesystem>

#include "base/files/canonical_text.h"
#include "base/files/half_written.h"
#include "base/files/made_again.h"
#include "base/git/apart_tree.h"
#include "base/git/git_index.h"
#include "base/git/status_entry.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/panel_git.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

Output look(const std::string& worktree, std::vector<std::string> arguments) {
  // The time of GitOptions replaces the panel's shorter one. Without the option for changes, the
  // run takes no lock along.
  return PanelGit(worktree).run(std::move(arguments), {}, {.time = GitOptions().time});
}

// Many keep their local settings in files that git was told to overlook. Who has marked one in a
// working tree has changed it, or is about to.
std::vector<std::string> marked_files(const std::string& worktree) {
  const auto git = git_directories(canonical_text(worktree));
  std::vector<std::string> names;
  const bool is_whole = git && visit_index(git->own, [&](const IndexedFile& it) {
                          std::error_code error;
                          // A marked entry counts only if a regular file lies there, as one
                          // without a file has nothing to lose.
                          if (it.is_marked && fs::is_regular_file(git->top / it.name, error)) {
                            names.push_back(to_utf8(it.name));
                          }
                          return true;
                        });
  // No repository, or an index that can't be read to its end, leaves an entry too, so that
  // has_changes() says yes.
  if (!is_whole) names.emplace_back("what git can't tell");
  return names;
}

bool is_made_anew(const fs::path& path) {
  std::error_code error;
  // Asked before the name and the cache test, which are about what the path holds: removing a link
  // takes nothing from its target.
  if (fs::is_symlink(path, error)) return true;  // what it leads to stays
  const std::string name = path.filename();
  // What a review has said of the files is no work on them.
  if (name == "reviews" && path.parent_path().filename() == ".brask") return true;
  return is_cache(path) || is_half_written(name);
}

struct StatusLine {
  std::string letters;
  std::string path;  // without a slash at the end
  bool is_directory = false;

  // Git looks into each other directory that it doesn't know.
  bool is_repository() const { return letters == "??" && is_directory; }
};

// Whatever git has to say of a working tree, ignored files too. `submodules` is what it overlooks
// of them.
std::vector<StatusLine> all_files(const std::string& worktree, const std::string& submodules) {
  const Output status = look(worktree, {"status", "--porcelain", "-z", "--untracked-files=all",
                                        "--ignored=matching", "--ignore-submodules=" + submodules});
  if (!status.status.success()) throw Failure("git status failed: " + git_complaint(status));
  std::vector<StatusLine> lines;
  // The entries are copied into strings of their own, as the lines outlive the output they are
  // read from.
  for (auto [letters, path] : status_entries(status.text)) {
    const bool is_directory = path.ends_with('/');
    if (is_directory) path.remove_suffix(1);
    if (!path.empty()) lines.push_back({std::string(letters), std::string(path), is_directory});
  }
  return lines;
}

// Whether a submodule has anything that its remote lacks: its repository goes with the working
// tree.
bool has_own_work(const std::string& submodule) {
  std::error_code error;
  // Without ".git" the submodule isn't checked out, and git run there would answer for the
  // repository around it. So only files that lie in the directory count.
  if (!fs::exists(fs::path(submodule) / ".git", error)) {
    return fs::exists(submodule, error) && !fs::is_empty(submodule, error);
  }
  // One commit that no remote branch holds is enough. "--all" brings in every reference, not just
  // what is checked out.
  const Output own =
      look(submodule, {"rev-list", "--max-count=1", "HEAD", "--all", "--not", "--remotes"});
  return !own.status.success() || !is_blank(own.text) || has_unsaved_work(submodule);
}

}  // namespace

std::vector<std::string> submodules_of(const std::string& worktree) {
  const auto git = git_directories(canonical_text(worktree));
  return git ? submodules_in(git->own) : std::vector<std::string>();
}

bool has_work_in_submodules(const std::string& worktree) {
  std::error_code missing;
  // The top has to be canonical itself. Otherwise a link above the working tree would make each
  // comparison below fail, and no submodule would count.
  const fs::path top = fs::canonical(worktree, missing);
  return std::ranges::any_of(submodules_of(worktree), [&](const std::string& name) {
    // Git goes behind no link, so what one leads to stays.
    return fs::canonical(top / name, missing) == top / name && has_own_work(top / name);
  });
}

bool has_loose_commits(const std::string& worktree) {
  // On a branch, HEAD is held by that branch and nothing is printed. Only a detached HEAD with
  // commits of its own gives a line.
  const Output loose = look(worktree, {"rev-list", "--max-count=1", "HEAD", "--not", "--branches",
                                       "--tags", "--remotes"});
  return !loose.status.success() || !is_blank(loose.text);
}

bool has_changes(const std::string& worktree) {
  const Output status = look(worktree, {"status", "--porcelain", "--ignore-submodules=none"});
  return !status.status.success() || !status.text.empty() || !marked_files(worktree).empty();
}

std::vector<std::string> ignored_files(const std::string& worktree) {
  std::vector<std::string> names;
  try {
    for (const StatusLine& it : all_files(worktree, "all")) {
      if (it.letters == "!!" && !is_made_anew(fs::path(worktree) / it.path)) {
        names.push_back(to_utf8(it.path) + (it.is_directory ? "/" : ""));
      }
    }
  } catch (const Failure&) {
    // One entry is enough for has_unsaved_work() to say yes when git status fails.
    return {"what it can't tell"};
  }
  return names;
}

bool has_uncommitted_files(const std::string& worktree) {
  // With "dirty", a submodule counts when another commit is checked out in it, which a commit here
  // can record, but not for changed files inside.
  const auto files = all_files(worktree, "dirty");
  return std::ranges::any_of(
      files, [](const auto& it) { return it.letters != "!!" && !it.is_repository(); });
}

std::vector<std::string> uncommittable_files(const std::string& worktree, bool can_build) {
  std::vector<std::string> names = marked_files(worktree);
  // With "none", changes inside a submodule are listed too. Git lists other changes file by file,
  // so a directory that isn't ignored is a submodule or a repository of its own.
  for (const StatusLine& it : all_files(worktree, "none")) {
    const fs::path path = fs::path(worktree) / it.path;
    std::error_code error;
    const bool is_kept = it.letters == "!!"
                             ? !is_made_anew(path) && !(can_build && is_made_again(path))
                             : it.is_repository() || fs::is_directory(path, error);
    if (is_kept) names.push_back(to_utf8(it.path));
  }
  if (const std::size_t parked = count_parked(worktree); parked > 0) {
    names.push_back(fill_in("{} entries of git stash", parked));
  }
  return names;
}

std::vector<std::string> inner_repositories(const std::string& worktree) {
  std::vector<std::string> names;
  for (const StatusLine& it : all_files(worktree, "all")) {
    if (it.is_repository()) names.push_back(it.path);
  }
  return names;
}

bool has_work(const std::string& worktree) {
  // The test for a missing directory has to come first, since git fails there and each failure
  // would count as work.
  return !is_missing(worktree) && (has_changes(worktree) || count_parked(worktree) > 0 ||
                                   has_loose_commits(worktree) || has_work_in_submodules(worktree));
}

bool has_unsaved_work(const std::string& worktree) {
  // Asked again because has_work() also says no for a missing directory, where ignored_files()
  // would give its entry for a failure.
  return has_work(worktree) || (!is_missing(worktree) && !ignored_files(worktree).empty());
}

}  // namespace brask
