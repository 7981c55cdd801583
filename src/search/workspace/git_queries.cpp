/*
 * Asks git about commits and the working tree, and sorts its NUL-separated answers into lists of
 * paths. Most questions pass through ask_git(), which turns a refusal into a Failure with git's
 * reason. probe_worktree() is the largest: it tries a single status run where that can be enough,
 * and otherwise puts a diff against the commit together with a list of untracked files. Changes of
 * tracked files are sorted by add() from their modes before and now, and untracked paths by
 * add_untracked().
 */
#include "search/workspace/git_queries.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/status_entry.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "search/workspace/git_look.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

// Takes a number of fields with one space behind each.
template <std::size_t count>
std::array<std::string_view, count> take_fields(std::string_view& text) {
  std::array<std::string_view, count> fields;
  // Each call cuts its field off the front, so `text` is left with what follows the last one.
  for (auto& field : fields) field = take_until(' ', text);
  return fields;
}

// Sorts in a path by what it was and is: git's modes, all zeros where there is nothing.
void add(GitCommitDiff& diff, std::string_view mode_before, std::string_view mode_now,
         std::string_view path) {
  // Only regular files have modes that start with "100". From 100644 to 120000, a link, the file
  // counts as deleted; the other way round it counts as added.
  const bool was_file = mode_before.starts_with("100"), is_file = mode_now.starts_with("100");
  if (!was_file && !is_file) return;
  auto& list = !was_file ? diff.added : is_file ? diff.modified : diff.deleted;
  list.push_back(to_utf8(path));
}

void read_diff(std::string_view output, const fs::path& root, GitCommitDiff& diff) {
  for (const RawChange& change : raw_changes(output)) {
    if (change.path.empty()) {
      throw git_fault("git diff returned a status without a path for " + root.string());
    }
    add(diff, change.old_mode, change.mode, change.path);
  }
}

std::vector<std::string> diff_arguments(std::vector<std::string> commits) {
  // Without renames each record has one path, and a moved file is a deletion and an addition. One
  // commit is compared with the working tree, two with each other.
  std::vector<std::string> arguments = {
      "diff", "--raw", "-z", "--no-renames", "--ignore-submodules=all", "--end-of-options"};
  arguments.insert(arguments.end(), commits.begin(), commits.end());
  return arguments;
}

// `what` couldn't be done when git refuses, and it says why.
std::string ask_git(const std::string& what, const fs::path& root,
                    std::vector<std::string> arguments, std::vector<std::string> paths = {}) {
  Output output = git_look(root, std::move(arguments), std::move(paths));
  if (output.status.success()) return std::move(output.text);
  throw git_fault("failed to " + what + " for " + root.string() + ": " + git_complaint(output));
}

std::string look_at_worktree(const fs::path& root, std::vector<std::string> arguments,
                             std::vector<std::string> paths = {}) {
  return ask_git("inspect git worktree state", root, std::move(arguments), std::move(paths));
}

// The path up to the first name in it that isn't UTF-8; nothing when all are.
std::optional<std::string> up_to_odd_name(std::string_view path) {
  if (is_utf8(path)) return std::nullopt;
  std::size_t end = 0;
  // Grows the path by one name at a time: of "a/b\xFF/c" it tries "a", then stops at "a/b\xFF". It
  // must end, as the whole path is known not to be UTF-8.
  do end = std::min(path.find('/', end + 1), path.size());
  while (is_utf8(path.substr(0, end)));
  return std::string(path.substr(0, end));
}

// Git lists symbolic links too, and folders with a repository of their own ("folder/").
void add_untracked(WorktreeProbe& probe, const fs::path& root, std::string_view path) {
  if (auto odd = up_to_odd_name(path)) {
    probe.apart.push_back(*std::move(odd));
  } else if (path.ends_with('/')) {
    probe.apart.emplace_back(path.substr(0, path.size() - 1));
  }
  std::error_code gone;
  // Reached for paths set apart too: a file with an odd name is also listed as added, with its
  // name repaired. A link, a folder, or a file that went since git listed it is not.
  const bool is_file = fs::is_regular_file(fs::symlink_status(root / path, gone));
  if (is_file) probe.changes.added.push_back(to_utf8(path));
}

// One run of git that answers everything, as long as HEAD is at `commit` and no merge is
// unfinished. Nothing otherwise.
std::optional<WorktreeProbe> probe_by_status(const fs::path& root, std::string_view commit) {
  const std::string output =
      look_at_worktree(root, {"status", "--porcelain=v2", "--branch", "--no-ahead-behind", "-z",
                              "--untracked-files=all", "--no-renames", "--ignore-submodules=all"});
  WorktreeProbe probe{.mode = "status"};
  bool is_at_commit = false;
  for (std::string_view rest = output; !rest.empty();) {
    std::string_view record = take_until('\0', rest);
    const std::string_view kind = take_until(' ', record);
    if (kind == "#") {
      // The key is cut off first, which leaves the id in `record`. It must equal `commit` in full,
      // so a shortened id never matches.
      if (take_until(' ', record) == "branch.oid") is_at_commit = record == commit;
    } else if (kind == "?") {
      add_untracked(probe, root, record);
    } else if (kind == "1") {
      // The index is passed over, so staged and unstaged changes come out as one. A file staged
      // and then removed has zeros for both HEAD and the working tree, and isn't listed.
      const auto [status, submodule, head, index, worktree, head_id, index_id] =
          take_fields<7>(record);
      add(probe.changes, head, worktree, record);
    } else {
      // Unmerged paths have records of another kind, and the caller then asks in the longer way.
      return std::nullopt;
    }
  }
  if (!is_at_commit) return std::nullopt;
  return probe;
}

// The paths of a scope for one git after the other: each has a command line of limited length.
std::vector<std::vector<std::string>> in_portions(const fs::path& root,
                                                  const std::vector<std::string>& scope) {
  std::vector<std::vector<std::string>> portions;
  // No room at first, so the first path opens a portion. If no path is left, there are no portions
  // and git isn't asked at all.
  std::size_t room = 0;
  for (const auto& path : scope) {
    const fs::path relative = fs::path(path).lexically_normal().lexically_relative(root);
    // Drops the root itself and what is outside it. Comparing the whole first name keeps a file
    // called "..a".
    if (relative.empty() || relative == "." || *relative.begin() == "..") continue;
    const std::size_t size = relative.native().size() + 20;  // with what is put around it
    if (size > room) {
      portions.emplace_back();
      room = 128 * 1024;
    }
    // A path of 100 bytes takes 120 of the 131,072. One larger than a whole portion gets its own
    // and leaves no room, instead of wrapping around below zero.
    room -= std::min(size, room);
    portions.back().push_back(relative);
  }
  return portions;
}

// Adds to `result` rather than replacing it, so that the portions of a scope sum up.
void probe(const fs::path& root, const std::string& commit, bool with_ignored,
           const std::vector<std::string>& paths, WorktreeProbe& result) {
  read_diff(look_at_worktree(root, diff_arguments({commit}), paths), root, result.changes);
  std::vector<std::string> arguments = {"ls-files", "-z", "--others"};
  if (!with_ignored) arguments.push_back("--exclude-standard");
  const std::string untracked = look_at_worktree(root, std::move(arguments), paths);
  for (std::string_view rest = untracked; !rest.empty();) {
    add_untracked(result, root, take_until('\0', rest));
  }
}

}  // namespace

std::vector<CommitFile> head_tracked_entries(const fs::path& root, const std::string& commit) {
  const std::string output = ask_git("enumerate git tree entries", root,
                                     {"ls-tree", "-r", "-z", "--end-of-options", commit}, {"."});
  std::vector<CommitFile> entries;
  for (std::string_view rest = output; !rest.empty();) {
    // "100644 blob <id><TAB>path"
    std::string_view path = take_until('\0', rest);
    std::string_view facts = take_until('\t', path);
    const auto [mode, type, id] = take_fields<3>(facts);
    // Submodules have the type "commit" and drop out here; symbolic links are blobs and stay, to
    // be told by their mode.
    if (type == "blob") entries.push_back({to_utf8(path), std::string(id), std::string(mode)});
  }
  return entries;
}

bool is_partial_clone(const fs::path& root) {
  // Git succeeds when at least one such key is set, for whichever remote. A failure of git reads
  // as false too.
  return git_look(root,
                  {"config", "--get-regexp", R"(^remote\..*\.(promisor|partialclonefilter)$)"})
      .status.success();
}

std::unordered_set<std::string> dirty_tracked_paths(const fs::path& root) {
  const std::string output = ask_git("inspect tracked git worktree state", root,
                                     {"status", "--porcelain=v1", "-z", "--untracked-files=no",
                                      "--no-renames", "--ignore-submodules=all"});
  std::unordered_set<std::string> paths;
  for (const GitStatusEntry& it : status_entries(output)) paths.insert(to_utf8(it.path));
  return paths;
}

std::vector<std::string> tracked_ignored_paths(const fs::path& root) {
  const std::string output =
      look_at_worktree(root, {"ls-files", "-z", "--cached", "--ignored", "--exclude-standard"});
  std::vector<std::string> paths;
  for (std::string_view rest = output; !rest.empty();) paths.emplace_back(take_until('\0', rest));
  return paths;
}

// Goes through the index twice: once for marks, submodules and odd names, once for files with
// conversion attributes. A file that meets both conditions is in `marked` twice.
Untold untold_paths(const fs::path& root) {
  const std::string output = look_at_worktree(root, {"ls-files", "-z", "--cached", "-v", "-s"});
  Untold paths;
  for (std::string_view rest = output; !rest.empty();) {
    // "H 100644 <id> 0<TAB>path": small letters are taken for unchanged, "S" is left out.
    std::string_view path = take_until('\0', rest);
    std::string_view facts = take_until('\t', path);
    const auto [mark, mode] = take_fields<2>(facts);
    if (mark.empty()) continue;
    if (auto odd = up_to_odd_name(path)) {
      // The index is sorted by path, so all that is below one odd folder comes in a row, and a
      // look at the last entry is enough.
      if (paths.apart.empty() || paths.apart.back() != *odd) paths.apart.push_back(*std::move(odd));
    } else if (mode == "160000") {
      paths.apart.emplace_back(path);
    }
    // A file with both marks has a small "s", and passes as well.
    if (mark[0] != 'S' && (mark[0] < 'a' || mark[0] > 'z')) continue;
    std::error_code gone;
    if (fs::is_regular_file(fs::symlink_status(root / path, gone))) {
      paths.marked.push_back(to_utf8(path));
    }
  }
  // Excludes files for which neither attribute is specified, and so keeps those with at least one
  // of them.
  const std::string converted = look_at_worktree(
      root,
      {"ls-files", "-z", "--cached", "--", ".", ":(exclude,attr:!filter !working-tree-encoding)"});
  for (std::string_view rest = converted; !rest.empty();) {
    paths.marked.push_back(to_utf8(take_until('\0', rest)));
  }
  return paths;
}

GitCommitDiff commit_diff_paths(const fs::path& root, const std::string& old_commit,
                                const std::string& new_commit) {
  GitCommitDiff diff;
  read_diff(ask_git("diff git commits " + old_commit + ".." + new_commit, root,
                    diff_arguments({old_commit, new_commit}), {"."}),
            root, diff);
  return diff;
}

WorktreeProbe probe_worktree(const fs::path& root, const std::string& commit, bool with_ignored,
                             const std::optional<std::vector<std::string>>& scope) {
  WorktreeProbe result;
  std::optional<WorktreeProbe> by_status;
  // Status can't be held to a scope here and isn't asked for ignored files, so both cases go the
  // longer way, as does a status that gave nothing.
  if (!scope && !with_ignored) by_status = probe_by_status(root, commit);
  if (by_status) {
    result = *std::move(by_status);
  } else if (scope) {
    result.mode = "scoped";
    for (const auto& paths : in_portions(root, *scope)) {
      probe(root, commit, with_ignored, paths, result);
    }
  } else {
    result.mode = "legacy";
    probe(root, commit, with_ignored, {"."}, result);
  }
  // A file that git has only stopped tracking is still there.
  const std::unordered_set<std::string_view> there(result.changes.added.begin(),
                                                   result.changes.added.end());
  std::erase_if(result.changes.deleted, [&](const auto& path) { return there.contains(path); });
  return result;
}

}  // namespace brask::search
