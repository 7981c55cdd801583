#include "changes/git/merge_preview.h"

#include <set>

#include "base/containers/add_once.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/in_the_way.h"

namespace brask {

MergePreview preview_merge(const std::string& project, const std::string& target,
                           const std::string& source) {
  // No file of the working tree comes or goes.
  const Output output = run_git(project,
                                {"merge-tree", "--write-tree", "--name-only", "--no-messages", "-z",
                                 "--end-of-options", target, source},
                                {.changes = true});
  const auto records = split_records(output.text);
  // An older git can't tell. Then all counts that was done on the branch.
  if (output.status.code > 1 || records.empty()) {
    return {{}, std::string(trim(git_bytes(project, {"merge-base", target, source}))), source};
  }
  MergePreview merge{{}, target, std::string(records[0])};
  for (std::size_t at = 1; at < records.size(); ++at) {
    merge.conflicts.push_back(to_utf8(records[at]));
  }
  return merge;
}

std::vector<std::string> files_in_the_way(const std::string& project, const MergePreview& merge) {
  const std::string root = git_around(project).value().top;
  // A merge leaves submodules as they are, so after one they may differ.
  const std::string listed = git_bytes(
      root, {"diff", kListChanged, "--no-renames", "-z", "--ignore-submodules=all", "HEAD"});
  const auto records = split_changed(listed);
  const std::set<std::string_view> changed(records.begin(), records.end());
  const std::string coming = git_bytes(root, {"diff-tree", "-r", "-z", merge.before, merge.after});
  std::vector<std::string> names = unknown_in_the_way(root, coming);
  for (const RawChange& it : raw_changes(coming)) {
    if (changed.contains(it.path)) add_once(names, to_utf8(it.path));
  }
  return names;
}

}  // namespace brask
