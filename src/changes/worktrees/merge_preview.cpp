#include "changes/worktrees/merge_preview.h"

#include <filesystem>
#include <optional>
#include <set>

#include "base/containers/add_once.h"
#include "base/files/read_file.h"
#include "base/git/raw_change.h"
#include "base/text/utf8.h"
#include "changes/worktrees/worker_git.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

struct WrittenFile {
  std::string path;
  bool is_new = false;
  bool is_deleted = false;
  std::string id;  // of what the merge writes
};

// But for submodules, which merges leave as they are.
std::vector<WrittenFile> written_files(const std::string& root, const MergePreview& merge) {
  const std::string listed = git(root, {"diff-tree", "-r", "-z", merge.before, merge.after});
  std::vector<WrittenFile> files;
  for (const RawChange& it : raw_changes(listed)) {
    if (it.mode == "160000") continue;
    files.push_back({std::string(it.path), it.old_mode == RawChange::kNone,
                     it.mode == RawChange::kNone, std::string(it.id)});
  }
  return files;
}

fs::file_type type_of(const fs::path& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type();
}

// What stands at the path; nothing when that is no file.
std::optional<std::string> text_at(const fs::path& path) {
  const auto type = type_of(path);
  if (type == fs::file_type::symlink) return fs::read_symlink(path);
  return type == fs::file_type::regular ? read_file(path) : std::nullopt;
}

std::string text_in(const std::string& root, const std::string& tree, const std::string& path) {
  const Output output = try_git(root, {"cat-file", "--filters", tree + ":" + path});
  if (!output.status.success()) throw Failure(git_failure("cat-file", output));
  return output.text;
}

}  // namespace

MergePreview preview_merge(const std::string& project, const std::string& target,
                           const std::string& source) {
  const Output output =
      try_git(project, {"merge-tree", "--write-tree", "--name-only", "--no-messages", "-z",
                        "--end-of-options", target, source});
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
  const fs::path root = git(project, {"rev-parse", "--show-toplevel"});
  // A merge leaves submodules as they are, so after one they may differ.
  const std::string listed =
      git(root, {"diff", kListChanged, "--no-renames", "-z", "--ignore-submodules=all", "HEAD"});
  const auto records = split_changed(listed);
  const std::set<std::string_view> changed(records.begin(), records.end());
  std::vector<std::string> names;
  for (const WrittenFile& file : written_files(root, merge)) {
    if (changed.contains(file.path)) add_once(names, to_utf8(file.path));
    if (!file.is_new) continue;
    const auto is_unknown = [&](const fs::path& path) {
      return !git(root, {"ls-files", "--others", "--", ":(literal)" + path.native()}).empty();
    };
    // A file may also stand where the merge needs a directory, and the other way round.
    for (fs::path at = file.path; !at.empty(); at = at.parent_path()) {
      const auto type = type_of(root / at);
      if (type == fs::file_type::not_found) continue;
      const bool is_itself = at == file.path;
      if (type == fs::file_type::directory && !is_itself) break;
      if (is_unknown(at) && !(is_itself && text_at(root / at) == text_in(root, merge.after, at))) {
        add_once(names, to_utf8(at.native()));
      }
      break;
    }
  }
  return names;
}

void undo_half_merge(const std::string& project, const MergePreview& merge) {
  const fs::path root = git(project, {"rev-parse", "--show-toplevel"});
  std::vector<std::string> back = {"restore", "--source=HEAD", "--staged", "--worktree", "--"};
  const std::size_t none = back.size();
  for (const WrittenFile& file : written_files(root, merge)) {
    const auto now = text_at(root / file.path);
    // Git takes a file away before it writes the new one.
    const bool is_half_written =
        !now || (!file.is_deleted && text_in(root, merge.after, file.path).starts_with(*now));
    if (!is_half_written) continue;
    const std::string path = ":(literal)" + file.path;
    if (!file.is_new) {
      back.push_back(path);
      continue;
    }
    git(root, {"rm", "--cached", "--quiet", "--ignore-unmatch", "--", path}, true);
    if (now) fs::remove(root / file.path);
  }
  if (back.size() > none) git(root, std::move(back), true);
}

}  // namespace brask
