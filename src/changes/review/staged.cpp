#include "changes/review/staged.h"

#include <algorithm>
#include <vector>

#include "base/files/is_within.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/sparse_files.h"
#include "base/log/log.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// In the order of the contents.
std::vector<std::string> ids_of(const fs::path& top, const std::vector<const std::string*>& all) {
  if (all.empty()) return {};
  const TemporaryDirectory folder;
  std::string names;
  for (std::size_t at = 0; at < all.size(); ++at) {
    const fs::path file = folder / std::to_string(at);
    replace_file(file, *all[at], {.may_be_lost = true});
    names += file.native() + "\n";
  }
  const std::string ids =
      git_bytes(top, {"hash-object", "--no-filters", "--stdin-paths"}, {.input = std::move(names)});
  std::vector<std::string> result;
  for (const std::string_view id : split_lines(ids)) result.emplace_back(id);
  return result;
}

// The working tree that a file is in, or was. Empty when there is none.
fs::path top_of(fs::path folder) {
  std::error_code error;
  while (!fs::is_directory(folder, error) && folder.has_relative_path()) {
    folder = folder.parent_path();
  }
  for (; folder.has_relative_path(); folder = folder.parent_path()) {
    if (fs::exists(folder / ".git", error)) return folder;
  }
  return {};
}

// In a sparse checkout git no longer knows that it was to leave a file out once somebody has
// written it, and takes it for deleted when it is gone.
void leave_out_again(const fs::path& top, const std::string& base, const RefusedTexts& refused) {
  const auto left_out = sparse_files(top, base);
  if (left_out.empty()) return;
  std::string marked;
  const std::string deleted = git_bytes(top, {"ls-files", "-z", "--deleted"});
  for (const std::string_view path : split_records(deleted)) {
    if (refused.contains(path) && left_out.contains(path)) marked.append(path) += '\0';
  }
  if (marked.empty()) return;
  git_bytes(top, {"update-index", "-z", "--skip-worktree", "--stdin"},
            {.changes = true, .input = std::move(marked)});
}

// Puts the texts back that were staged before, and takes their paths out.
void stage_again(const fs::path& top, std::vector<std::string>& paths, const StagedBefore& before) {
  std::string entries;
  std::erase_if(paths, [&](const std::string& path) {
    const auto known = before.find(path);
    if (known == before.end()) return false;
    const std::string& entry = known->second;
    entries += (entry.starts_with("000000") ? "0" + entry.substr(6) : entry) + "\t" + path + '\0';
    return true;
  });
  if (entries.empty()) return;
  git_bytes(top, {"update-index", "-z", "--index-info"},
            {.changes = true, .input = std::move(entries)});
}

}  // namespace

void unstage(const fs::path& top, const RefusedTexts& refused, const StagedBefore& before) {
  std::string base = "HEAD";
  if (!run_git(top, {"rev-parse", "-q", "--verify", "HEAD"}).status.success()) {
    base = trim(git_bytes(top, {"hash-object", "-t", "tree", "/dev/null"}));
  }
  leave_out_again(top, base, refused);
  const std::string staged = git_bytes(
      top, {"diff-index", "--cached", "--raw", "-z", "--no-abbrev", "--no-renames", base});
  std::vector<std::string> paths;
  for (const RawChange& it : raw_changes(staged)) {
    const auto known = refused.find(it.path);
    if (known == refused.end()) continue;
    const std::string id(it.mode == RawChange::kNone ? "" : it.id);
    if (known->second.contains(id)) paths.push_back(known->first);
  }
  if (paths.empty()) return;
  const auto change = [&](std::vector<std::string> arguments, std::vector<std::string> files) {
    git_bytes(top, std::move(arguments), {.changes = true, .paths = std::move(files)});
  };
  // A settled conflict is one again.
  if (run_git(top, {"rev-parse", "-q", "--verify", "MERGE_HEAD"}).status.success()) {
    change({"update-index", "--unresolve"}, paths);
    const std::string open = git_bytes(top, {"diff", "--name-only", "--diff-filter=U", "-z"});
    const auto conflicts = split_records(open);
    std::erase_if(paths, [&](const auto& path) { return std::ranges::count(conflicts, path) > 0; });
  }
  stage_again(top, paths, before);
  if (!paths.empty()) change({"reset", "-q"}, std::move(paths));
}

void unstage(const std::multimap<fs::path, FileState>& refused) {
  std::map<fs::path, std::vector<std::pair<std::string, const FileState*>>> by_top;
  for (const auto& [place, state] : refused) {
    const fs::path top = top_of(place.parent_path());
    if (!top.empty()) by_top[top].emplace_back(place.lexically_relative(top), &state);
  }
  for (const auto& [top, files] : by_top) {
    try {
      RefusedTexts texts;
      std::vector<const std::string*> contents;
      for (const auto& [path, state] : files) {
        if (state->content) contents.push_back(&*state->content);
        if (!state->exists) texts[path].insert("");
      }
      const auto ids = ids_of(top, contents);
      std::size_t at = 0;
      for (const auto& [path, state] : files) {
        if (state->content) texts[path].insert(ids.at(at++));
      }
      unstage(top, texts);
    } catch (const std::exception& failure) {
      log_warning("changes",
                  "What was taken back may still be staged: " + std::string(failure.what()));
    }
  }
}

}  // namespace brask
