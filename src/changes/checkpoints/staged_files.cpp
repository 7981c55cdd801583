/*
 * Compares git's index with the current commit, and keeps both sides of what differs as entries of
 * mode and id. The constructor of Index does all the asking: diff-index fills `staged` and
 * `committed`, and then, if a merge is under way or something is staged, ls-files tells of
 * conflicts, which go to `open` or `settled`. Lookups read only these maps, so an Index shows the
 * moment at which it was made.
 */
#include "changes/checkpoints/staged_files.h"

#include <algorithm>

#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

std::string_view id_of(std::string_view entry) {
  take_until(' ', entry);
  return take_until(' ', entry);
}

// Files have the modes 100644 and 100755, links 120000. A submodule with 160000 has no text, nor
// has kConflict.
bool has_text(std::string_view entry) { return entry.starts_with("10") || entry.starts_with("12"); }

std::string empty_tree(const fs::path& top) {
  return std::string(trim(git_bytes(top, {"hash-object", "-t", "tree", "/dev/null"})));
}

fs::path top_of(const fs::path& place) {
  const auto git = git_directories(place.parent_path());
  return git ? git->top : fs::path();
}

std::optional<std::string> current_commit(const fs::path& directory) {
  const Output head = run_git(directory, {"rev-parse", "-q", "--verify", "HEAD"});
  return head.status.success() ? std::optional<std::string>(trim(head.text)) : std::nullopt;
}

Index::Index(fs::path tree) : top(std::move(tree)) {
  const auto git = git_directories(top);
  if (!git) throw Failure("There is no Git repository in " + top.string());
  const auto commit = current_commit(top);
  head = commit ? *commit : empty_tree(top);
  const std::string changes = git_bytes(
      top, {"diff-index", "--cached", "--raw", "-z", "--no-abbrev", "--no-renames", head});
  for (const RawChange& it : raw_changes(changes)) {
    const std::string path(it.path);
    committed[path] = std::string(it.old_mode) + " " + std::string(it.old_id);
    staged[path] =
        it.how.starts_with('U') ? kConflict : std::string(it.mode) + " " + std::string(it.id);
  }
  const bool is_merging = !git->under_way().empty();
  if (!is_merging && staged.empty()) return;
  const std::string conflicts = git_bytes(top, {"ls-files", "--unmerged", "--resolve-undo", "-z"});
  // Stands for a file that the commit doesn't have. It gets as many zeros as `head` is long, which
  // fits ids of 40 and of 64 digits.
  const std::string none = std::string(RawChange::kNone) + " " + std::string(head.size(), '0');
  for (const std::string_view it : split_records(conflicts)) {
    const std::size_t tab = it.find('\t');
    const std::string path(it.substr(tab + 1)), stage(it.substr(0, tab));
    if (of(path) == kConflict) open[path].emplace_back(it);
    // Outside of a merge, git may still remember a conflict of a file that is no longer staged.
    if (of(path) == kConflict || (!is_merging && !staged.contains(path))) continue;
    settled[path].emplace_back(it);
    // With what the current commit has, which is our side, it doesn't differ from that.
    std::string& ours = committed.try_emplace(path, none).first->second;
    // "100644 {id} 2" is our side; without its last two characters it is an entry like the others.
    if (!staged.contains(path) && stage.ends_with(" 2")) ours = stage.substr(0, stage.size() - 2);
  }
  if (is_merging) return;
  // "git stash pop" may leave conflicts, too. As long as nobody has committed them our side is
  // there.
  std::erase_if(settled, [&](const auto& it) {
    // Puts our side together as git lists it, "100644 {id} 2", a tab and the path. If no record is
    // like that, the commit has moved on and the conflict is over.
    return std::ranges::count(it.second, committed.at(it.first) + " 2\t" + it.first) == 0;
  });
}

std::string Index::of(std::string_view path) const {
  const auto found = staged.find(path);
  return found == staged.end() ? "" : found->second;
}

}  // namespace brask
