#include "changes/rewind/edits_of_turns.h"

#include <algorithm>
#include <set>
#include <utility>

#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/moved_files.h"
#include "changes/review/other_branches.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::optional<FileState> find_in_checkpoints(const RetiredWork& work, const std::string& path,
                                             const std::string& digest) {
  if (digest.empty()) return FileState();
  std::set<std::optional<std::string>> commits;  // that don't have it so
  for (const CheckpointSnapshot& then : work.moments) {
    const auto file = std::ranges::find(then.files, path, &CheckpointFileRecord::path);
    const bool is_committed = file == then.files.end();
    if (is_committed ? !commits.insert(then.git_head).second : file->sha256 != digest) continue;
    try {
      auto state = file_in_snapshot(then, work.workspace / path);
      if (state && digest_of(*state) == digest) return state;
    } catch (const Failure&) {
      // Another one may have it.
    }
  }
  return std::nullopt;
}

// The same of edits that the user has accepted. Those that follow each other count as one, since
// there is no checkpoint between them.
std::optional<std::vector<FileMutation>> edits_in_checkpoints(const RetiredWork& work,
                                                              const std::string& path,
                                                              const std::vector<TurnStep>& edits) {
  std::vector<std::pair<std::string, std::string>> digests;
  for (const TurnStep& step : edits) {
    if (!digests.empty() && digests.back().second == step.before) {
      digests.back().second = step.after;
    } else {
      digests.emplace_back(step.before, step.after);
    }
  }
  std::vector<FileMutation> all;
  for (const auto& [old, made] : digests) {
    const auto before = find_in_checkpoints(work, path, old);
    const auto after = find_in_checkpoints(work, path, made);
    if (!before || !after) return std::nullopt;
    all.push_back({path, *before, *after});
  }
  return all;
}

std::optional<std::vector<FileMutation>> edits_of(const RetiredWork& work,
                                                  const std::string& path) {
  const auto edits = work.edits.find(path);
  if (edits == work.edits.end()) return std::nullopt;
  const auto kept = work.kept.find(path);
  std::vector<TurnStep> steps = edits->second;
  // Nothing is left of what the user has rejected.
  std::erase_if(steps, [](const TurnStep& it) { return it.before == it.after; });
  std::vector<FileMutation> all;
  for (const TurnStep& step : steps) {
    if (kept == work.kept.end()) break;
    const auto edit = std::ranges::find_if(kept->second, [&](const KeptEdit& it) {
      return it.before.digest == step.before && it.after.digest == step.after;
    });
    if (edit == kept->second.end()) break;
    const auto before = edit->before.load(), after = edit->after.load();
    if (!before || !after) break;
    all.push_back({path, *before, *after});
  }
  return all.size() == steps.size() ? all : edits_in_checkpoints(work, path, steps);
}

}  // namespace

const std::optional<std::vector<FileMutation>>& EditsOfTurns::of(const std::string& path) {
  const auto known = known_.find(path);
  return known == known_.end() ? known_.emplace(path, edits_of(work_, path)).first->second
                               : known->second;
}

std::optional<std::vector<FileMutation>> edits_where_moved(
    std::optional<std::vector<FileMutation>> edits) {
  if (edits) std::erase_if(*edits, [](const FileMutation& it) { return !it.after.exists; });
  return edits;
}

std::map<std::string, std::string> find_renamed(const RetiredWork& work,
                                                const std::map<std::string, RetiredFile>& files,
                                                EditsOfTurns& edits_of_turns) {
  std::map<fs::path, LostFile> lost;
  std::set<fs::path> made;
  for (const auto& [path, file] : files) {
    if (!file.is_others_since) made.insert(work.workspace / path);
  }
  for (const auto& [path, edits] : work.others) {
    const TurnStep& first = edits.front();
    if (first.before.empty() && first.found_at_ms == 0) made.insert(work.workspace / path);
  }
  for (const auto& [path, edits] : work.edits) {
    // A command that has moved a file has deleted it, as far as the edits tell.
    const auto last = std::ranges::find_if(edits.rbegin(), edits.rend(),
                                           [](const TurnStep& it) { return !it.after.empty(); });
    if (is_there_itself(work.workspace, path) || last == edits.rend()) continue;
    lost.emplace(work.workspace / path,
                 LostFile{*last, edits_where_moved(edits_of_turns.of(path))});
  }
  std::map<std::string, std::string> renamed;
  if (lost.empty()) return renamed;
  for (const auto& [old, now] :
       find_lost(work.workspace, std::move(lost), made, work.moments).moved) {
    if (made.contains(now)) continue;
    renamed.emplace(old.lexically_relative(work.workspace), now.lexically_relative(work.workspace));
  }
  return renamed;
}

std::map<fs::path, std::string> find_put_aside(const RetiredWork& work,
                                               const std::map<std::string, RetiredFile>& files,
                                               const std::map<std::string, std::string>& renamed,
                                               const DoneEdits& elsewhere,
                                               EditsOfTurns& edits_of_turns) {
  std::map<fs::path, AbsentEdits> absent;
  const auto add = [&](const std::string& path, const auto& all, std::uint64_t since) {
    const fs::path place = work.workspace / path;
    if (all.empty()) return;
    const auto may_be_in = [all](const FileState& state) {
      const auto rest = without(state, all);
      return state.exists && (!rest || !has_same_content(*rest, state));
    };
    if (!may_be_in(look(place))) absent.emplace(place, AbsentEdits{since, may_be_in});
  };
  for (const auto& [path, edits] : work.edits) {
    if (renamed.contains(path)) continue;
    if (digest_at(work.workspace / path) == edits.back().after) continue;
    add(path, edits_of_turns.of(path).value_or(std::vector<FileMutation>()),
        edits.front().begun_at_ms);
  }
  for (const auto& [path, all] : elsewhere) {
    const Whereabouts& now = *files.at(path).now;
    if (!now.is_removed_by_others || work.edits.contains(path)) continue;
    add(path, all, work.moments[now.doings.front().moment].captured_at_ms);
  }
  return other_branches_with(absent);
}

}  // namespace brask
