#include "changes/rewind/begun_in_git.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/staged.h"
#include "changes/rewind/timeline.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

struct StagedThen {
  // What the index had of files before the turns have staged something else of them, or nothing.
  std::map<std::string, std::string> files;
  FilePaths unclear;  // nobody can tell who has staged these
};

// Whoever has staged anything since has decided on it.
StagedThen staged_then(const RetiredWork& work, const std::map<std::string, std::string>& left) {
  StagedThen then;
  std::map<std::string_view, const CheckpointFileRecord*> all;
  for (const CheckpointFileRecord& it : work.moments.back().files) all.emplace(it.path, &it);
  for (const FilePast& past : staged_pasts_of(work)) {
    const std::string &path = past.path(), &now = past.changes.back().after.text;
    // No commit goes back, and a file that stays in conflict isn't settled.
    const bool is_in_commit = work.committed.contains(path) || work.brought.contains(path);
    if (now.empty() ? is_in_commit : now == CheckpointFileRecord::kConflict && left.contains(path))
      continue;
    // Nothing is lost with what the file has as well.
    const auto file = all.find(path);
    const bool is_in_file =
        file != all.end() && !file->second->in_conflict &&
        (staged_id(*file->second).empty() || staged_id(*file->second) == file->second->blob_oid);
    const auto is_others = [&](const PastChange& it) {
      return it.whose != Whose::turns && !(it.is_unkept && is_in_file);
    };
    const auto last = std::find_if(past.changes.rbegin(), past.changes.rend(), is_others);
    if (last != past.changes.rbegin()) {
      then.files.emplace(path, std::prev(last)->before.text);
    } else if (last->whose == Whose::unclear && !now.empty()) {
      then.unclear.insert(path);
    }
  }
  return then;
}

// What went of these files, by their places. Without a text where none is staged.
std::map<fs::path, TakenBack> taken_back(const RetiredWork& work, const FilePaths& files) {
  std::map<fs::path, TakenBack> taken;
  for (const std::string& path : files) taken[work.workspace / path];
  FilePaths with_text;
  for (const CheckpointFileRecord& it : work.moments.back().files) {
    if (!staged_id(it).empty() && files.contains(it.path)) with_text.insert(it.path);
  }
  // Git doesn't tell of one that was settled as it is committed.
  for (const CheckpointFileRecord& it : work.moments.front().files) {
    if (it.in_conflict && files.contains(it.path)) with_text.insert(it.path);
  }
  for (auto& [path, stood] : states_in_snapshot(work.moments.back(), with_text)) {
    const fs::path place = work.workspace / path;
    taken[place] = {{{path, look(place), stood}}, stood};
  }
  return taken;
}

}  // namespace

std::map<std::string, std::string> lost_branches(const RetiredWork& work) {
  std::map<std::string, std::string> lost;
  if (work.moments.empty() || work.unseen.empty()) return lost;
  const auto git = git_directories(work.workspace);
  if (!git) return lost;
  const CheckpointSnapshot &then = work.moments.front(), &now = work.moments.back();
  std::set<std::string_view> known;  // commits that a branch still has
  for (const auto& [name, commit] : now.branches) known.insert(commit);
  for (const auto& [name, commit] : then.branches) {
    const auto there = now.branches.find(name);
    const bool is_gone = there == now.branches.end();
    if (!is_gone) {
      // Each commit moves a branch, but loses nothing.
      const std::uint64_t moved = change_time(git->shared / "logs/refs/heads" / name);
      if (there->second == commit || !work.ran_unseen(moved, moved) ||
          run_git(work.workspace, {"merge-base", "--is-ancestor", commit, there->second})
              .status.success()) {
        continue;
      }
    } else if (known.contains(commit) && name != then.git_branch) {
      continue;
    }
    const std::string way_back = is_gone                  ? "git branch " + name
                                 : name == now.git_branch ? "git reset"
                                                          : "git branch -f " + name;
    lost.emplace("git branch: " + name,
                 fill_in("It was {}. \"{} {}\" brings it back",
                         is_gone ? "deleted or renamed" : "moved", way_back, commit));
  }
  return lost;
}

void tidy_index(const RetiredWork& work, const std::vector<std::string>& files,
                std::map<std::string, std::string>& left,
                const std::map<std::string, std::string>& renamed) {
  if (work.moments.empty()) return;
  const bool is_done = attempt("changes", "What was taken back may still be staged", [&] {
    StagedThen then = staged_then(work, left);
    // Of the others somebody else may have staged what the turns have written.
    FilePaths others(files.begin(), files.end());
    for (const auto& [path, staged] : then.files) others.erase(path);
    for (const CheckpointFileRecord& it : work.moments.back().files) {
      if (it.in_conflict) others.erase(it.path);
    }
    StagedBefore before = give_back_staged(work.moments.front());
    for (const auto& [old, now] : renamed) {
      const fs::path place = work.workspace / now;
      if (is_there(place)) before.insert_or_assign(place, staged_as_it_is(work.workspace, place));
    }
    for (std::string& path : stage_exactly(work.workspace, then.files)) {
      others.insert(std::move(path));
    }
    for (const fs::path& place : unstage(taken_back(work, others), before)) {
      then.unclear.insert(place.lexically_relative(work.workspace));
    }
    if (then.unclear.empty()) return;
    left.emplace("git index", "What is staged of these files may still be the agent's: " +
                                  joined(then.unclear, ", "));
  });
  if (!is_done) {
    left.emplace("git index", "Git couldn't change it, so what went may still be staged");
  }
}

}  // namespace brask
