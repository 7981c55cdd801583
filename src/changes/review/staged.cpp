#include "changes/review/staged.h"

#include <sys/stat.h>

#include <algorithm>
#include <ranges>

#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/sparse_files.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/review/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The current commit, or a tree without files before the first one.
std::string base_of(const fs::path& top) {
  if (auto commit = current_commit(top)) return *std::move(commit);
  return empty_tree(top);
}

// The names of the files for one command line; none where these are too many, which stands for all.
std::vector<std::string> few_names(const auto& names) {
  constexpr std::size_t kMost = 1000;
  if (names.size() > kMost) return {};
  return {names.begin(), names.end()};
}

// Conflicts that somebody has settled with what the current commit has, such as "ours", in the form
// of `changes`: they don't differ from that commit, and so aren't among these.
std::string settled_as_committed(const fs::path& top, std::string_view changes) {
  const std::string settled = git_bytes(top, {"ls-files", "--resolve-undo", "-z"});
  std::set<std::string, std::less<>> paths;
  for (const std::string_view it : split_records(settled)) paths.emplace(path_of(it));
  for (const RawChange& it : raw_changes(changes)) paths.erase(std::string(it.path));
  std::string found;
  for (const std::string_view entry : staged_entries(top, paths)) {
    std::string_view rest = entry;
    const std::string mode(take_until(' ', rest)), id(take_until(' ', rest));
    found += ":" + mode + " " + mode + " " + id + " " + id + " M" + '\0';
    found.append(path_of(entry)) += '\0';
  }
  return found;
}

// What is staged of the files of a map, and maybe of others, as "diff-index" tells it.
std::string staged_changes(const fs::path& top, const std::string& base, const auto& files) {
  std::string changes =
      git_bytes(top, {"diff-index", "--cached", "--raw", "-z", "--no-abbrev", "--no-renames", base},
                {.paths = few_names(std::views::keys(files))});
  const auto git = git_directories(top);
  if (git && !git->under_way().empty()) changes += settled_as_committed(top, changes);
  return changes;
}

// In a sparse checkout git no longer knows that it was to leave a file out once somebody has
// written it, and takes it for deleted when it is gone.
void leave_out_again(const fs::path& top, const std::string& base, const auto& refused) {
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

// Makes conflicts again of those that git has left and somebody has settled, and takes their
// paths out.
void reopen_conflicts(const fs::path& top, std::vector<std::string>& paths) {
  const std::string settled =
      git_bytes(top, {"ls-files", "--resolve-undo", "-z"}, {.paths = paths});
  const auto conflicts = stage_entries(top, split_records(settled));
  std::erase_if(paths, [&](const std::string& path) { return conflicts.contains(path); });
}

// Stages those that the other branch has changed as they are now, and takes their paths out. With
// what the current commit has, the merge would undo that branch's work.
void stage_merged(const fs::path& top, std::vector<std::string>& paths) {
  std::string merged = git_bytes(
      top, {"diff", "--name-only", "--no-renames", "-z", "HEAD...MERGE_HEAD"}, {.paths = paths});
  if (merged.empty()) return;
  const auto names = split_records(merged);
  std::erase_if(paths, [&](const auto& path) { return std::ranges::count(names, path) > 0; });
  git_bytes(top, {"update-index", "--add", "--remove", "-z", "--stdin"},
            {.changes = true, .input = std::move(merged)});
}

// The same with what the current commit has. Git's own "reset" would look at each file of the tree.
void stage_committed(const fs::path& top, const std::string& base,
                     const std::vector<std::string>& paths) {
  std::string entries;
  for (const std::string& path : paths) {
    entries.append("0 ").append(base.size(), '0').append("\t" + path) += '\0';
  }
  std::vector<std::string> look = {"--literal-pathspecs", "ls-tree", "-z",
                                   "--full-tree",         base,      "--"};
  look.insert(look.end(), paths.begin(), paths.end());
  const std::string committed = git_bytes(top, std::move(look));
  for (const std::string_view entry : split_records(committed)) {
    if (!entry.starts_with("040000")) entries.append(entry) += '\0';
  }
  git_bytes(top, {"update-index", "-z", "--index-info"},
            {.changes = true, .input = std::move(entries)});
}

}  // namespace

std::string empty_tree(const fs::path& top) {
  return std::string(trim(git_bytes(top, {"hash-object", "-t", "tree", "/dev/null"})));
}

fs::path top_of(const fs::path& place) {
  const auto git = git_directories(place.parent_path());
  return git ? git->top : fs::path();
}

std::string staged_as_it_is(const fs::path& top, const fs::path& place) {
  const bool can_run = (look(place).mode.value_or(0) & S_IXUSR) != 0;
  const std::string id = git_bytes(top, {"hash-object", "-w", "--", place}, {.changes = true});
  return (can_run ? "100755 " : "100644 ") + std::string(trim(id));
}

std::optional<std::string> current_commit(const fs::path& directory) {
  const Output head = run_git(directory, {"rev-parse", "-q", "--verify", "HEAD"});
  return head.status.success() ? std::optional<std::string>(trim(head.text)) : std::nullopt;
}

std::set<std::string, std::less<>> staged_files(const fs::path& top, const std::string& commit) {
  std::set<std::string, std::less<>> paths;
  const std::string names =
      git_bytes(top, {"diff-index", "--cached", "--name-only", "-z", "--no-renames",
                      commit.empty() ? empty_tree(top) : commit});
  for (const std::string_view path : split_records(names)) paths.emplace(path);
  return paths;
}

std::vector<std::string> staged_entries(const fs::path& top,
                                        const std::set<std::string, std::less<>>& paths) {
  std::vector<std::string> entries;
  if (paths.empty()) return entries;
  auto missing = paths;
  const std::string all =
      git_bytes(top, {"ls-files", "--stage", "-z"}, {.paths = few_names(paths)});
  for (const std::string_view it : split_records(all)) {
    if (!paths.contains(path_of(it))) continue;
    entries.emplace_back(it);
    missing.erase(std::string(path_of(it)));
  }
  if (missing.empty()) return entries;
  const std::string no_id(base_of(top).size(), '0');
  for (const std::string& path : missing) {
    entries.push_back(std::string(RawChange::kNone) + " " + no_id + " 0\t" + path);
  }
  return entries;
}

std::vector<std::string> stage_exactly(const fs::path& top,
                                       const std::map<std::string, std::string>& staged) {
  std::vector<std::string> entries, conflicts, committed;
  for (const auto& [path, entry] : staged) {
    if (entry == CheckpointFileRecord::kConflict) {
      conflicts.push_back(path);
    } else if (entry.empty()) {
      committed.push_back(path);
    } else {
      entries.push_back(entry + " 0\t" + path);
    }
  }
  stage_entries(top, {entries.begin(), entries.end()});
  const auto git = git_directories(top);
  if (!conflicts.empty() && git && !git->under_way().empty()) reopen_conflicts(top, conflicts);
  if (!committed.empty()) stage_committed(top, base_of(top), committed);
  return conflicts;
}

std::set<std::string_view> stage_entries(const fs::path& top,
                                         const std::vector<std::string_view>& entries) {
  std::set<std::string_view> paths, forgotten;
  if (entries.empty()) return paths;
  constexpr std::size_t kMode = 6;
  const auto id_of = [](std::string_view entry) {
    return entry.substr(kMode + 1, entry.find(' ', kMode + 1) - kMode - 1);
  };
  std::string ids, staged;
  for (const std::string_view it : entries) ids.append(id_of(it)) += '\n';
  const std::string known =
      git_bytes(top, {"cat-file", "--batch-check"}, {.input = std::move(ids)});
  std::set<std::string_view> missing;
  for (std::string_view line : split_lines(known)) {
    const std::string_view id = take_until(' ', line);
    if (line == "missing") missing.insert(id);
  }
  for (const std::string_view it : entries) {
    const bool has_text = it.starts_with("10") || it.starts_with("12");  // no submodule
    if (has_text && missing.contains(id_of(it))) forgotten.insert(path_of(it));
  }
  for (const std::string_view entry : entries) {
    const std::string_view path = path_of(entry);
    if (forgotten.contains(path)) continue;
    // What is staged has to go first: the same with the mode 0, and without a stage.
    if (paths.insert(path).second) {
      staged.append("0 ").append(id_of(entry)).append("\t").append(path) += '\0';
    }
    staged.append(entry) += '\0';
  }
  if (!staged.empty()) {
    git_bytes(top, {"update-index", "-z", "--index-info"},
              {.changes = true, .input = std::move(staged)});
  }
  return paths;
}

std::set<fs::path> unstage(const std::map<fs::path, TakenBack>& files, const StagedBefore& before) {
  std::set<fs::path> unclear;
  std::map<fs::path, std::map<std::string, const TakenBack*, std::less<>>> by_top;
  for (const auto& [place, file] : files) {
    const fs::path top = top_of(place);
    if (!top.empty()) by_top[top].emplace(place.lexically_relative(top), &file);
  }
  for (const auto& [top, taken] : by_top) {
    std::set<fs::path> staged_ones;
    const bool is_done = attempt("changes", "What was taken back may still be staged", [&] {
      const std::string base = base_of(top), changes = staged_changes(top, base, taken);
      auto present = raw_changes(changes);
      std::erase_if(present, [&](const RawChange& it) { return !taken.contains(it.path); });
      std::vector<std::string> ids;
      for (const RawChange& it : present) {
        ids.emplace_back(it.id);
        staged_ones.insert(top / it.path);
      }
      const Blobs blobs(top, ids);
      std::map<std::string, std::string> then;  // what the index is to have
      for (std::size_t at = 0; at < present.size(); ++at) {
        const auto& [path, file] = *taken.find(present[at].path);
        FileState now{.exists = present[at].mode != RawChange::kNone};
        if (now.exists) now.content = blobs.texts()[at];
        const auto is_now = [&](const FileState& held) { return has_same_content(held, now); };
        // Whatever is staged of a file goes with it; one that has moved stays gone at its old
        // place.
        if (is_now(file->stood) || (now.exists && !is_there(top / path)) ||
            std::ranges::any_of(file->edits, is_now, &FileMutation::after)) {
          const auto known = before.find(top / path);
          then[path] = known == before.end() ? CheckpointFileRecord::kConflict : known->second;
          continue;
        }
        if (!now.exists) continue;
        const auto rest = without(now, file->edits);
        if (!rest || !rest->content) {
          unclear.insert(top / path);
        } else if (rest->content != now.content) {
          const std::string id = git_bytes(top, {"hash-object", "-w", "--stdin"},
                                           {.changes = true, .input = *rest->content});
          then[path] = std::string(present[at].mode) + " " + std::string(trim(id));
        }
      }
      std::vector<std::string> paths = stage_exactly(top, then);  // of which nothing was staged
      const auto git = git_directories(top);
      if (!paths.empty() && git && git->under_way().contains("merge")) stage_merged(top, paths);
      if (!paths.empty()) stage_committed(top, base, paths);
      leave_out_again(top, base, taken);  // the files that go may be such
    });
    if (!is_done) unclear.merge(staged_ones);  // somebody else may be at work in the index
  }
  return unclear;
}

}  // namespace brask
