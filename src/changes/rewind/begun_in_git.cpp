#include "changes/rewind/begun_in_git.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

#include "base/files/change_time.h"
#include "base/git/commits_made.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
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

// Whether somebody had removed a file when its deletion was staged, and it has come back since. The
// next commit would delete it.
bool is_back(const RetiredWork& work, const std::string& path, const std::string& staged) {
  if (!staged.starts_with(RawChange::kNone) || !is_there(work.workspace / path)) return false;
  return std::ranges::any_of(work.moments, [&](const CheckpointSnapshot& moment) {
    return std::ranges::any_of(moment.files, [&](const CheckpointFileRecord& it) {
      return it.path == path && it.deleted && it.in_index() == staged;
    });
  });
}

// Whoever has staged anything since has decided on it.
StagedThen staged_then(const RetiredWork& work, const std::map<std::string, std::string>& left) {
  StagedThen then;
  std::map<std::string_view, const CheckpointFileRecord*> all;
  for (const CheckpointFileRecord& it : work.moments.back().files) all.emplace(it.path, &it);
  for (const FilePast& past : staged_pasts_of(work)) {
    const std::string &path = past.path(), &now = past.changes.back().after.text;
    // No commit goes back, and a file that stays in conflict isn't settled.
    if (now.empty() ? work.former_head().has_value()
                    : now == CheckpointFileRecord::kConflict && left.contains(path)) {
      continue;
    }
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
      const std::string& staged = std::prev(last)->before.text;
      if (!is_back(work, path, staged)) then.files.emplace(path, staged);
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

std::map<std::string, std::string> changed_branches(const RetiredWork& work) {
  std::map<std::string, std::string> changed;
  const auto git = git_directories(work.workspace);
  if (!git || work.moments.empty() || work.unseen.empty()) return changed;
  const CheckpointSnapshot &then = work.moments.front(), &now = work.moments.back();
  // That takes git's whole log, and mostly only the current branch has moved.
  std::optional<MadeCommits> made;
  const auto is_made = [&](const std::string& commit) {
    if (!made) made = work.made_by_commands();
    return made->contains(commit);
  };
  std::map<std::string, std::pair<std::string, std::string>>
      branches;                      // where they stood, and stand
  std::set<std::string_view> known;  // commits that a branch still has
  for (const auto& [name, commit] : then.branches) branches[name].first = commit;
  for (const auto& [name, commit] : now.branches) {
    branches[name].second = commit;
    known.insert(commit);
  }
  for (const auto& [name, commits] : branches) {
    const auto& [before, after] = commits;
    const auto tell = [&](const char* what, const std::string& way_back) {
      changed.emplace("git branch: " + name,
                      fill_in("It was {}. \"git {}\" takes that back", what, way_back));
    };
    const bool is_current = name == now.git_branch;
    const auto is_theirs = [&] {
      const std::uint64_t moved = change_time(git->shared / "logs/refs/heads" / name);
      return work.ran_unseen(moved, moved) &&
             ((!is_current && is_made(after)) ||
              !run_git(work.workspace, {"merge-base", "--is-ancestor", before, after})
                   .status.success());
    };
    if (after.empty()) {
      const bool is_lost = !known.contains(before) || name == then.git_branch;
      if (is_lost) tell("deleted or renamed", "branch " + name + " " + before);
    } else if (before.empty()) {
      if (is_made(after)) tell("made", "branch -D " + name);
    } else if (before != after && is_theirs()) {
      tell("moved", (is_current ? "reset " : "branch -f " + name + " ") + before);
    }
  }
  return changed;
}

void tidy_index(const RetiredWork& work, const std::vector<std::string>& files,
                std::map<std::string, std::string>& left,
                const std::map<std::string, std::string>& renamed) {
  if (work.moments.empty()) return;
  const bool is_done = attempt("changes", "What was taken back may still be staged", [&] {
    StagedThen then = staged_then(work, left);
    // Of the others somebody else may have staged what the turns have written.
    FilePaths others(files.begin(), files.end());
    std::set<fs::path> places;
    for (const std::string& path : others) places.insert(work.workspace / path);
    for (const auto& [path, staged] : then.files) {
      places.insert(work.workspace / path);
      others.erase(path);
    }
    StagedBefore before = give_back_staged(work.moments.front(), places);
    const auto stage_rest = [&](const std::string& path) {
      const fs::path place = work.workspace / path;
      if (is_there(place) && !before.contains(place)) {
        before.emplace(place, staged_as_it_is(work.workspace, place));
      }
    };
    for (const CheckpointFileRecord& it : work.moments.back().files) {
      if (it.in_conflict) others.erase(it.path);
      if (it.staged && others.contains(it.path)) stage_rest(it.path);
    }
    for (const auto& [old, now] : renamed) stage_rest(now);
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
