#include "changes/rewind/left_in_git.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>
#include <utility>

#include "base/files/change_time.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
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
  Staged files;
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

// The files that commits have changed since, or in which they have settled a conflict.
FilePaths committed_since(const RetiredWork& work) {
  FilePaths files;
  const auto then = work.former_head();
  if (!then) return files;
  const std::string names = git_bytes(work.workspace, {"diff-tree", "-r", "-z", "--name-only",
                                                       "--no-renames", *then, "HEAD", "--"});
  for (const std::string_view path : split_records(names)) files.emplace(path);
  for (const CheckpointFileRecord& it : work.moments.front().files) {
    if (it.in_conflict) files.insert(it.path);
  }
  return files;
}

// Whoever has staged anything since has decided on it.
StagedThen staged_then(const RetiredWork& work, const std::map<std::string, std::string>& left) {
  StagedThen then;
  std::map<std::string_view, const CheckpointFileRecord*> all;
  for (const CheckpointFileRecord& it : work.moments.back().files) all.emplace(it.path, &it);
  const FilePaths committed = committed_since(work);
  for (const FilePast& past : staged_pasts_of(work)) {
    const std::string &path = past.path(), &now = past.changes.back().after.text;
    // No commit goes back, and a file that stays in conflict isn't settled.
    if (now.empty() ? committed.contains(path)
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

// What went of these files, if anything is staged of them.
EditsOfFiles taken_back(const RetiredWork& work, const FilePaths& files) {
  EditsOfFiles taken;
  for (const std::string& path : files) taken[path];
  FilePaths staged;
  for (const CheckpointFileRecord& it : work.moments.back().files) {
    if (it.staged && files.contains(it.path)) staged.insert(it.path);
  }
  // Git doesn't tell of one that was settled as it is committed.
  for (const CheckpointFileRecord& it : work.moments.front().files) {
    if (it.in_conflict && files.contains(it.path)) staged.insert(it.path);
  }
  for (auto& [path, stood] : states_in_snapshot(work.moments.back(), staged)) {
    taken[path] = {{path, look(work.workspace / path), stood}};
  }
  return taken;
}

}  // namespace

Reasons changed_names(const CheckpointSnapshot& then, const CheckpointSnapshot& now,
                      const RetiredWork& work) {
  Reasons changed;
  const auto git = git_around(work.workspace);
  if (!git || now.branches.empty() || work.unseen.empty()) return changed;
  const auto is_made = [&](const std::string& id) { return work.made_by_commands().contains(id); };
  const auto has_moved = [&](const std::string& branch, const std::string& before,
                             const std::string& after) {
    const std::uint64_t moved = change_time(git->shared / "logs/refs/heads" / branch);
    if (!work.ran_unseen(moved, moved)) return false;
    if (branch != now.git_branch && is_made(after)) return true;
    return !run_git(work.workspace, {"merge-base", "--is-ancestor", before, after})
                .status.success();
  };
  using Names = std::map<std::string, std::string>;
  const auto compare = [&](const std::string& kind, const Names& before, const Names& after) {
    if (before.empty()) return;  // nobody has looked
    const bool is_tag = kind == "tag";
    const auto tell = [&](const std::string& name, const char* what, const std::string& command,
                          const char* effect = "takes that back") {
      changed.emplace(fill_in("git {}: {}", kind, name),
                      fill_in("It was {}. \"git {}\" {}", what, command, effect));
    };
    std::set<std::string> renamed;  // what new names stand for
    for (const auto& [name, id] : after) {
      if (before.contains(name)) continue;
      renamed.insert(id);
      // It may have commits of the user's as well.
      if (is_made(id)) tell(name, "made meanwhile", "log " + name, "tells what it has");
    }
    for (const auto& [name, id] : before) {
      const auto here = after.find(name);
      if (here == after.end()) {
        const bool is_told = !renamed.contains(id) || name == then.git_branch;
        if (is_told) tell(name, "deleted or renamed", fill_in("{} {} {}", kind, name, id));
      } else if (here->second != id && (is_tag || has_moved(name, id, here->second))) {
        const bool is_current = !is_tag && name == now.git_branch;
        // Where no checkpoint has its files, they have to come from that commit.
        const char* const reset = then.checkpoint_commit ? "reset " : "reset --keep ";
        tell(name, "moved", (is_current ? reset : fill_in("{} -f {} ", kind, name)) + id);
      }
    }
  };
  compare("branch", then.branches, now.branches);
  compare("tag", then.tags, now.tags);
  return changed;
}

void tidy_index(const RetiredWork& work, const std::vector<std::string>& files,
                std::map<std::string, std::string>& left, const fs::path& undo) {
  if (work.moments.empty()) return;
  const bool is_done = attempt("changes", "What was taken back may still be staged", [&] {
    StagedThen then = staged_then(work, left);
    // Of the others somebody else may have staged what the turns have written.
    FilePaths others(files.begin(), files.end());
    std::set<fs::path> places;
    for (const auto& [path, staged] : then.files) {
      places.insert(work.workspace / path);
      if (staged != CheckpointFileRecord::kConflict) others.erase(path);
    }
    give_back_staged(work.moments.front(), places);
    // What was staged before the turns began has nothing of them.
    Staged first;
    for (const CheckpointFileRecord& it : work.moments.front().files) {
      if (it.staged) first.emplace(it.path, *it.staged);
    }
    for (const CheckpointFileRecord& it : work.moments.back().files) {
      const auto known = first.find(it.path);
      if (it.in_conflict || (known != first.end() && known->second == it.staged)) {
        others.erase(it.path);
      }
    }
    then.unclear.merge(
        unstage(Index(work.workspace), taken_back(work, others), std::move(then.files), undo));
    if (then.unclear.empty()) return;
    left.emplace("git index", "What is staged of these files may still be the agent's: " +
                                  joined(then.unclear, ", "));
  });
  if (!is_done) {
    left.emplace("git index", "Git couldn't change it, so what went may still be staged");
  }
}

void tidy_index(const std::map<fs::path, FileState>& stood,
                std::map<std::string, std::string>& left, const fs::path& undo) {
  const bool is_done = attempt("changes", "What was taken back may still be staged", [&] {
    std::map<fs::path, EditsOfFiles> trees;
    for (const auto& [place, then] : stood) {
      const fs::path top = top_of(place), path = place.lexically_relative(top);
      if (!top.empty()) trees[top][path] = {{path, look(place), then}};
    }
    for (const auto& [top, edits] : trees) {
      if (!unstage(Index(top), edits, {}, undo).empty()) throw Failure("Lines collide");
    }
  });
  if (!is_done) left.emplace("git index", "What went may still be staged");
}

}  // namespace brask
