/*
 * Finds what would be lost if a working tree were deleted: commits, changes and ignored files.
 * Each check asks git through project_git() and takes a bad exit status for a yes, so that doubt
 * keeps the tree; a git that can't be started throws instead. has_unsaved_work() joins the checks
 * and stops at the first that finds something.
 */
#include "changes/worktrees/unsaved_work.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <vector>

#include "base/git/status_entry.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/panel_git.h"
#include "changes/worktrees/project_git.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Git was told to take these files for unchanged, or to leave them out of the working tree. Many
// keep their local settings in such files. Gives whether any has another content than the index.
bool has_changed_behind_a_mark(const std::string& worktree) {
  constexpr std::size_t kMost = 1000;  // what one command line takes
  const Output listed = project_git(worktree, {"ls-files", "-v", "--stage", "-z"});
  if (!listed.status.success()) return true;
  std::vector<std::string> question = {"hash-object", "--"};
  std::string known;
  for (const std::string_view record : split_records(listed.text)) {
    // "H 100644 {id} 0\t{path}": small letters are taken for unchanged, "S" is left out.
    const bool is_marked = record[0] == 'S' || (record[0] >= 'a' && record[0] <= 'z');
    if (!is_marked) continue;
    // In "h 100644 ab12 0\tx" the tab is at 15, so the path starts at 16. Without a tab, min()
    // leads to the end of the record and an empty path, where substr(npos) would throw.
    const std::string_view path = record.substr(std::min(record.find('\t'), record.size() - 1) + 1);
    std::error_code error;
    // What isn't on disk can't be lost, and hash-object would fail on it.
    if (!fs::is_regular_file(fs::path(worktree) / path, error)) continue;
    question.emplace_back(path);
    std::string_view fields = record.substr(2);
    take_until(' ', fields);
    known.append(take_until(' ', fields)) += '\n';
  }
  if (known.empty()) return false;
  // The two leading words count as well: 998 paths are still compared, 999 are taken for changed.
  if (question.size() > kMost) return true;
  const Output now = project_git(worktree, std::move(question));
  // hash-object prints one id per line in the order of its arguments, the order in which the known
  // ids were gathered, so one comparison covers all files.
  return !now.status.success() || now.text != known;
}

bool is_made_anew(const fs::path& path) {
  constexpr std::array kKnown = {"node_modules", "__pycache__"};
  std::error_code error;
  return std::ranges::find(kKnown, path.filename()) != kKnown.end() ||
         fs::is_regular_file(path / "CACHEDIR.TAG", error);
}

}  // namespace

bool has_loose_commits(const std::string& worktree) {
  // One such commit is enough. Remote-tracking branches count as holding commits too.
  const Output loose = project_git(worktree, {"rev-list", "--max-count=1", "HEAD", "--not",
                                              "--branches", "--tags", "--remotes"});
  return !loose.status.success() || !is_blank(loose.text);
}

bool has_changes(const std::string& worktree) {
  const Output status =
      project_git(worktree, {"status", "--porcelain", "--ignore-submodules=none"});
  return !status.status.success() || !status.text.empty() || has_changed_behind_a_mark(worktree);
}

std::vector<std::string> ignored_files(const std::string& worktree) {
  const Output status =
      project_git(worktree, {"status", "--porcelain", "-z", "--untracked-files=all",
                             "--ignored=matching", "--ignore-submodules=all"});
  if (!status.status.success()) return {"what it can't tell"};
  std::vector<std::string> ignored;
  for (std::string_view rest = status.text; !rest.empty();) {
    auto [letters, path] = take_status_entry(rest);
    if (letters != "!!") continue;
    const std::string name(path);
    // The name of "node_modules/" would be empty for filename(), so the slash goes before the
    // test; the result keeps it.
    if (path.ends_with('/')) path.remove_suffix(1);
    if (!is_made_anew(fs::path(worktree) / path)) ignored.push_back(to_utf8(name));
  }
  return ignored;
}

bool has_unsaved_work(const std::string& worktree) {
  // Asked first, since git can't be started in a directory that doesn't exist.
  return !is_missing(worktree) &&
         (has_changes(worktree) || !ignored_files(worktree).empty() || has_loose_commits(worktree));
}

}  // namespace brask
