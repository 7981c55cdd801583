/*
 * Plans the way back for each working tree on its own, then merges the result into the plan for
 * the workspace. Records are grouped by tree, and a tree that is gone or shows no change is passed
 * over. For the others a fresh snapshot of the present is set against the kept records. Paths get
 * the tree's folder in front on the way into the common lists, and what changed but doesn't go
 * back is named at the end.
 */
#include "changes/rewind/other_trees.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "base/files/change_time.h"
#include "base/log/attempt.h"
#include "changes/checkpoints/git_then.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/rewind/unkept_changes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Nothing where nobody can say what the tree was like.
std::optional<RestorePlan> plan_tree(const fs::path& tree, const TurnCheckpointRecord& target,
                                     const TurnCut& cut, std::vector<TurnCheckpointRecord> kept,
                                     CheckpointStore& checkpoints, ReviewStore& reviews) {
  // A copy, since `kept` is moved from below while this record is still needed.
  const TurnCheckpointRecord first = kept.front();
  if (!hindrance_in_git(first.snapshot).empty()) return std::nullopt;
  RetiredWork work{.workspace = tree};
  work.add(std::move(kept));
  for (const ReviewScope& scope : reviews.scopes_of(target.workspace_id, first.workspace_path)) {
    work.add(reviews.open(scope), target.session_id, cut, first.snapshot.whole_until());
  }
  work.elsewhere.clear();  // the plan for the workspace has these
  work.find_unkept();
  work.add_moments_of_others(checkpoints);
  const CheckpointSnapshot now = checkpoints.create_safety_snapshot(first, tree).snapshot;
  // Without a commit of the present state there is nothing to compare with, so the tree gets no
  // plan.
  if (!now.checkpoint_commit) return std::nullopt;
  work.add_now(now);
  return plan_restore(work);
}

// Whether all that wasn't committed there is as it was. Git lists nothing that a command has taken
// away, such as "git reset --hard".
bool is_as_kept(const fs::path& tree, const CheckpointSnapshot& then) {
  // Compares times of change and not contents, so a file saved again with the same text counts as
  // changed. An empty list passes.
  return std::ranges::all_of(then.files, [&](const CheckpointFileRecord& it) {
    const fs::path place = tree / it.path;
    return it.deleted ? !is_there(place) : change_time(place) == it.changed_at_ms;
  });
}

}  // namespace

void add_other_trees(const RetiredWork& work, const TurnCheckpointRecord& target,
                     const TurnCut& cut, const std::vector<TurnCheckpointRecord>& kept,
                     CheckpointStore& checkpoints, ReviewStore& reviews, RestorePlan& plan) {
  const auto changed = changed_in_other_trees(work);
  std::map<std::string, std::vector<TurnCheckpointRecord>> trees;
  // Each group keeps the order of `kept`; its first record stands for the state to go back to.
  for (const TurnCheckpointRecord& it : kept) trees[it.workspace_path].push_back(it);
  for (auto& [place, records] : trees) {
    const fs::path tree = place;
    // For the workspace "/w" and a tree "/w/t/a" this is "t/a/".
    const std::string folder = tree.lexically_relative(work.workspace).native() + "/";
    // What its agent has committed since counts as unchanged there.
    if (!is_folder(tree) ||
        (!changed.contains(folder) && current_commit(tree) == records.front().snapshot.git_head &&
         is_as_kept(tree, records.front().snapshot))) {
      continue;
    }
    std::optional<RestorePlan> its;
    attempt("changes", "Nothing goes back in " + place,
            [&] { its = plan_tree(tree, target, cut, std::move(records), checkpoints, reviews); });
    if (!its) continue;
    // Edits by name are among those of the workspace.
    const auto is_other = [&](const std::string& path) { return !work.edits.contains(path); };
    for (FileChange& it : its->changes) {
      // A change has a full path, while the lists below have paths from the top of the tree. Both
      // are brought to paths from the workspace before the test, so that changes and lists leave
      // out the same files.
      if (is_other(it.path.lexically_relative(work.workspace))) {
        plan.changes.push_back(std::move(it));
      }
    }
    for (const auto& [from, to] :
         {std::pair(&its->restored, &plan.restored), std::pair(&its->removed, &plan.removed)}) {
      for (const std::string& path : *from) {
        if (is_other(folder + path)) to->push_back(folder + path);
      }
    }
    // A reason that the plan already has for a path stays.
    for (const auto& [path, reason] : its->left) plan.left.emplace(folder + path, reason);
  }
  FilePaths all;
  for (const auto& [folder, files] : changed) {
    for (const std::string& path : files) all.insert(folder + path);
  }
  // This has to follow the loop: leave() drops paths that are in `restored` or `removed` by now,
  // so only files that don't go back are named.
  plan.leave(std::move(all), "It is in another working tree, such as a worker's");
}

}  // namespace brask
