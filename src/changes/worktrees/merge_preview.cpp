/*
 * Works out what a merge would write before the working tree is touched, and clears away what an
 * interrupted one has left. preview_merge() gives the two sides to compare, files_in_the_way()
 * reads the files between them and fills `begun`, and take_back_begun() undoes exactly those. So
 * the three are called in this order with the same MergePreview.
 */
#include "changes/worktrees/merge_preview.h"

#include <filesystem>
#include <set>

#include "base/containers/add_once.h"
#include "base/git/git_setting.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "changes/worktrees/worker_git.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Takes those that were begun out of all that a merge writes.
std::vector<WrittenFile> take_begun(const fs::path& root, std::vector<WrittenFile>& files,
                                    const std::set<std::string_view>& changed) {
  // Looks at a link itself, not at its target, and a missing file gives not_found instead of an
  // exception.
  const auto is_there = [&](const WrittenFile& it, fs::file_type type) {
    std::error_code error;
    return (it.is_new || changed.contains(it.path)) &&
           fs::symlink_status(root / it.path, error).type() == type;
  };
  std::string names;
  for (const WrittenFile& it : files) {
    if (is_there(it, fs::file_type::regular)) names.append(quoted_for_git(it.path)) += '\n';
  }
  std::vector<WrittenFile> begun;
  const std::string now =
      names.empty() ? "" : git_bytes(root, {"hash-object", "--stdin-paths"}, {.input = names});
  const auto ids = split_lines(now);
  std::size_t at = 0;
  // The ids come in the order of the names above, one for each regular file, so this has to walk
  // the same files in the same order.
  std::erase_if(files, [&](const WrittenFile& it) {
    // Begun means that the file has the merge's content already, is still empty, or was to go and
    // is gone. One with other content stays in `files`.
    const bool is_begun = is_there(it, fs::file_type::regular)
                              ? ids.at(at++) == it.id || fs::is_empty(root / it.path)
                              : it.goes() && is_there(it, fs::file_type::not_found);
    if (is_begun) begun.push_back(it);
    return is_begun;
  });
  return begun;
}

}  // namespace

MergePreview preview_merge(const std::string& project, const std::string& target,
                           const std::string& source) {
  // No file of the working tree comes or goes.
  const Output output = run_git(project,
                                {"merge-tree", "--write-tree", "--name-only", "--no-messages", "-z",
                                 "--end-of-options", target, source},
                                {.changes = true});
  const auto records = split_records(output.text);
  // The merged tree comes first, so target against it is just what the merge writes.
  if (output.status.success() && !records.empty()) return {{}, target, std::string(records[0])};
  MergePreview merge;
  if (output.status.code == 1) {
    // Starts at 1, as record 0 is the tree.
    for (std::size_t at = 1; at < records.size(); ++at) {
      merge.conflicts.push_back(to_utf8(records[at]));
    }
  }
  // An older git can't tell. Then all counts that was done on the branch.
  merge.before = git(project, {"merge-base", target, source});
  merge.after = source;
  return merge;
}

std::vector<std::string> files_in_the_way(const std::string& project, MergePreview& merge) {
  const fs::path root = repository_around(project).top;
  // A merge leaves submodules as they are, so after one they may differ.
  const std::string listed =
      git(root, {"diff", kListChanged, "--no-renames", "-z", "--ignore-submodules=all", "HEAD"});
  const auto records = split_changed(listed);
  const std::set<std::string_view> changed(records.begin(), records.end());
  auto files = written_files(git(root, {"diff-tree", "-r", "-z", merge.before, merge.after}));
  // Taken out first, or leftovers of the merge itself would count as in the way.
  merge.begun = take_begun(root, files, changed);
  std::vector<std::string> names = unknown_in_the_way(root, files);
  for (const WrittenFile& file : files) {
    if (changed.contains(file.path)) add_once(names, to_utf8(file.path));
  }
  return names;
}

void take_back_begun(const std::string& project, const MergePreview& merge) {
  const fs::path root = repository_around(project).top;
  std::string known;
  for (const WrittenFile& it : merge.begun) {
    // A new file isn't in the index, so it can only be deleted; the others are written again from
    // there.
    if (it.is_new) fs::remove(root / it.path);
    if (!it.is_new) known.append(it.path) += '\0';
  }
  if (known.empty()) return;
  git_bytes(root, {"checkout-index", "--force", "--index", "-z", "--stdin"},
            {.changes = true, .fills_tree = true, .input = known});
}

}  // namespace brask
