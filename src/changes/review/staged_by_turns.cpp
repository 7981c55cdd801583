/*
 * Works out what the index had of each file before the given turns staged something else, by
 * comparing the checkpoints of one working tree. The moments are sorted by time, and each file is
 * followed from what is staged now back to older entries. A step back is made only within one
 * turn, if it is meant and nobody else may have written the file in that time. Files without such
 * a step are missing from the result.
 */
#include "changes/review/staged_by_turns.h"

#include <algorithm>
#include <set>

#include "changes/checkpoints/checkpoint_store.h"
#include "changes/checkpoints/snapshot_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The index at a moment of which there is a checkpoint.
struct StagedThen {
  std::string turn, head;
  std::uint64_t begin, end;  // of the look at it
  Staged staged = {};
  std::set<std::string> apart = {};  // files that had another text

  StagedThen(std::string turn_id, const CheckpointSnapshot& snapshot)
      : turn(std::move(turn_id)),
        head(snapshot.git_head.value_or("")),
        begin(snapshot.whole_until()),
        end(snapshot.captured_at_ms) {
    for (const CheckpointFileRecord& it : snapshot.files) {
      if (!it.in_index().empty()) staged.emplace(it.path, it.in_index());
      // The index had another text than the file itself, as when only a part of it is staged.
      if (it.staged && staged_id(it) != it.blob_oid.value_or("")) apart.insert(it.path);
    }
  }
  std::string of(const std::string& path) const {
    const auto found = staged.find(path);
    return found == staged.end() ? "" : found->second;
  }
};

}  // namespace

Staged staged_before(const OpenReview& review, const std::string& session_id,
                     const std::vector<std::string>& turns, const std::vector<TurnSteps>& steps,
                     const Index& index,
                     const std::function<bool(const std::string&, const std::string&)>& meant) {
  Staged before;
  const CheckpointStore* const checkpoints = review.checkpoints();
  if (!checkpoints) return before;
  std::vector<StagedThen> moments;
  for (const std::string& turn : turns) {
    for (const auto boundary :
         {TurnCheckpointBoundary::before_turn, TurnCheckpointBoundary::after_turn}) {
      const auto then = checkpoints->at_turn(session_id, turn, boundary);
      if (then && then->workspace_path == index.top) moments.emplace_back(turn, *then);
    }
  }
  const auto is_same = [&](const StagedThen& it) { return it.staged == index.staged; };
  // Holds for an empty list as well, so at least one moment is left below, where moments.size() -
  // 1 relies on it.
  if (std::ranges::all_of(moments, is_same)) return before;
  for (const TurnCheckpointRecord& it : checkpoints->list_in_turns(session_id)) {
    const bool is_meant = it.workspace_path == index.top && std::ranges::count(turns, it.turn_id);
    if (is_meant) moments.emplace_back(it.turn_id, it.snapshot);
  }
  std::ranges::stable_sort(moments, {}, &StagedThen::end);

  const auto ran_alone = [&](const fs::path& file, std::uint64_t from, std::uint64_t to) {
    return review.steps_of_others(steps, session_id, file, from, to).empty() &&
           std::ranges::all_of(steps, [&](const TurnSteps& all) {
             const auto ran = [&](const TurnStep& it) {
               return it.may_have_written(file, from, to);
             };
             // Steps of this session must include one that may have written the file in that time,
             // and those of any other session must not.
             return std::ranges::any_of(all.steps, ran) == (all.session_id == session_id);
           });
  };
  // A file that is staged only now needs no place here: the newest moment has nothing of it, so
  // its loop would end at once.
  std::set<std::string> paths;
  for (const StagedThen& moment : moments) {
    for (const auto& [path, entry] : moment.staged) paths.insert(path);
  }
  for (const std::string& path : paths) {
    std::string now = index.of(path);
    // With B staged now and the moments A, B, B, the first step finds B again and goes on, and the
    // second finds A, notes it and looks for what came before A. If the newest moment has
    // something else than the index, the file was staged since and nothing is noted.
    for (std::size_t at = moments.size() - 1; at > 0 && moments[at].of(path) == now; --at) {
      const StagedThen &then = moments[at], &earlier = moments[at - 1];
      std::string entry = earlier.of(path);
      if (entry == now) continue;
      // An entry from under another commit isn't brought back; an empty one may be, as it only
      // means as committed. The first change that fails a condition ends the search, since older
      // ones lie beneath it.
      if (then.turn != earlier.turn || !meant(then.turn, path) || then.apart.contains(path) ||
          (!entry.empty() && earlier.head != index.head) ||
          !ran_alone(index.top / path, earlier.end, then.begin)) {
        break;
      }
      now = before[path] = std::move(entry);
    }
  }
  return before;
}

}  // namespace brask
