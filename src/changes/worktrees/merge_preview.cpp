#include "changes/worktrees/merge_preview.h"

#include <filesystem>
#include <set>

#include "base/containers/add_once.h"
#include "base/text/utf8.h"
#include "changes/git/written_files.h"
#include "changes/worktrees/worker_git.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::vector<WrittenFile> files_written_by(const std::string& root, const MergePreview& merge) {
  return written_files(git(root, {"diff-tree", "-r", "-z", merge.before, merge.after}));
}

// The files that differ from what is checked out.
std::set<std::string> changed_files(const std::string& root) {
  // A merge leaves submodules as they are, so after one they may differ.
  const std::string listed =
      git(root, {"diff", kListChanged, "--no-renames", "-z", "--ignore-submodules=all", "HEAD"});
  const auto records = split_changed(listed);
  return {records.begin(), records.end()};
}

}  // namespace

MergePreview preview_merge(const std::string& project, const std::string& target,
                           const std::string& source) {
  const Output output = try_git(project,
                                {"merge-tree", "--write-tree", "--name-only", "--no-messages", "-z",
                                 "--end-of-options", target, source},
                                {.changes = true});
  const auto records = split_records(output.text);
  if (output.status.success() && !records.empty()) return {{}, target, std::string(records[0])};
  MergePreview merge;
  if (output.status.code == 1) {
    for (std::size_t at = 1; at < records.size(); ++at) {
      merge.conflicts.push_back(to_utf8(records[at]));
    }
  }
  // An older git can't tell. Then all counts that was done on the branch.
  merge.before = git(project, {"merge-base", target, source});
  merge.after = source;
  return merge;
}

std::vector<std::string> files_in_the_way(const std::string& project, const MergePreview& merge) {
  const fs::path root = repository_around(project).top;
  const auto changed = changed_files(root);
  const auto files = files_written_by(root, merge);
  std::vector<std::string> names = unknown_in_the_way(root, files);
  for (const WrittenFile& file : files) {
    if (changed.contains(file.path)) add_once(names, to_utf8(file.path));
  }
  return names;
}

void settle_half_merge(const std::string& project, const MergePreview& merge, bool is_committed) {
  const fs::path root = repository_around(project).top;
  std::vector<std::string> back = {"restore", "--source=HEAD", "--staged", "--worktree", "--"};
  const std::size_t none = back.size();
  const auto changed = changed_files(root);
  for (const WrittenFile& file : files_written_by(root, merge)) {
    const bool is_known = is_committed ? !file.is_deleted : !file.is_new;
    if (is_known ? !changed.contains(file.path) : is_committed) continue;
    const auto now = text_at(root / file.path);
    // Git takes a file away before it writes the new one.
    const bool is_half_written =
        !now || (!file.is_deleted && (now->empty() || coming_text(root, file).starts_with(*now)));
    if (!is_half_written) continue;
    const std::string path = ":(literal)" + file.path;
    if (is_known) {
      back.push_back(path);
      continue;
    }
    git(root, {"rm", "--cached", "--quiet", "--ignore-unmatch", "--", path}, true);
    if (now) fs::remove(root / file.path);
  }
  if (back.size() > none) git(root, std::move(back), true);
}

}  // namespace brask
