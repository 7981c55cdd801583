/*
 * Finds out which texts the turns gave to files, and where these edits are by now. EditsOfTurns
 * turns recorded digests into full states, from the kept records first and the checkpoints after
 * that, and remembers the answer. edits_by_commands does the like for commands, from neighbouring
 * checkpoints. find_put_aside takes the results of find_renamed and edits_by_commands, so these
 * have to come first.
 */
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

// What the file was when it had that digest, as the records or else the checkpoints have it.
std::optional<FileState> find_state(const RetiredWork& work, const std::string& path,
                                    const std::string& digest) {
  if (digest.empty()) return FileState();
  if (const KeptState* const kept = work.find_kept(path, digest)) {
    if (auto state = kept->load()) return state;
  }
  std::set<std::optional<std::string>> commits;  // that don't have it so
  for (const CheckpointSnapshot& then : work.moments) {
    const auto file = std::ranges::find(then.files, path, &CheckpointFileRecord::path);
    const bool is_committed = file == then.files.end();
    // A file that the checkpoint doesn't list is as its commit has it, so moments with the same
    // commit would give the same answer, and one of them is asked. A listed file is loaded only if
    // its digest fits.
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

// Takes the steps one by one first, and joins those that follow each other if a text is missing.
// With a to b and b to c on record and b lost, the first round fails, while the second needs a and
// c alone and returns one edit.
std::optional<std::vector<FileMutation>> edits_of(const RetiredWork& work,
                                                  const std::string& path) {
  if (!work.edits.contains(path)) return std::nullopt;
  // The records lack what the user has accepted, and no checkpoint may lie between edits that
  // follow each other: so these count as one then.
  for (const bool are_one : {false, true}) {
    std::vector<std::pair<std::string, std::string>> digests;
    for (const TurnStep& step : work.edits.at(path)) {
      if (step.before == step.after) continue;  // nothing is left of what the user has rejected
      if (are_one && !digests.empty() && digests.back().second == step.before) {
        digests.back().second = step.after;
      } else {
        digests.emplace_back(step.before, step.after);
      }
    }
    std::vector<FileMutation> all;
    for (const auto& [old, made] : digests) {
      const auto before = find_state(work, path, old), after = find_state(work, path, made);
      if (!before || !after) break;
      all.push_back({path, *before, *after});
    }
    // A missing state has cut the list short, and then the sizes differ. If no step had an effect
    // both are empty, and the answer is an empty list, not nothing.
    if (all.size() == digests.size()) return all;
  }
  return std::nullopt;
}

}  // namespace

// Failures are remembered too, so a lost text isn't searched for again. The reference stays valid
// when other paths are added, as a std::map doesn't move its elements.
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
    // `last` is the latest step that left a text, so a deletion at the end doesn't hide what to
    // look for. A file whose steps all left nothing has no text to search by.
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

DoneEdits edits_by_commands(const RetiredWork& work,
                            const std::map<std::string, RetiredFile>& files) {
  std::map<std::string, std::vector<Whereabouts::Doing>> done;
  std::map<std::size_t, FilePaths> asked;  // by moment
  for (const auto& [path, file] : files) {
    if (!file.now || file.now->is_as_left()) continue;
    done.emplace(path, file.now->doings);
    for (const auto& [moment, before, after] : file.now->doings) {
      // A doing lies between two neighbouring checkpoints: that of moment 3 needs the old path in
      // checkpoint 3 and the new one in 4. Gathering the paths first means that a checkpoint is
      // read once for all files.
      asked[moment].insert(before);
      asked[moment + 1].insert(after);
    }
  }
  std::map<std::size_t, FileStates> states;
  for (auto& [moment, paths] : asked) {
    states.emplace(moment, states_in_snapshot(work.moments[moment], std::move(paths)));
  }
  DoneEdits all;
  for (const auto& [path, doings] : done) {
    std::vector<FileMutation> edits;
    // One state that a checkpoint can't give drops the whole file, since a part of its edits would
    // pass for all of them. A doing that has only moved the file counts as known and adds no edit.
    const bool is_known = std::ranges::all_of(doings, [&](const Whereabouts::Doing& it) {
      const FileStates &then = states.at(it.moment), &next = states.at(it.moment + 1);
      const auto found = then.find(it.before), left = next.find(it.after);
      if (found == then.end() || left == next.end()) return false;
      if (!has_same_content(found->second, left->second)) {
        edits.push_back({it.after, found->second, left->second});
      }
      return true;
    });
    if (is_known) all.emplace(path, std::move(edits));
  }
  return all;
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
    // Taking the edits out of a text tells whether they are in it: if that fails or changes
    // something, they may be. The list is copied, because this test is kept in `absent` after
    // `add` returns.
    const auto may_be_in = [all](const FileState& state) {
      const auto rest = without(state, all);
      return state.exists && (!rest || !has_same_content(*rest, state));
    };
    if (!may_be_in(look(place))) absent.emplace(place, AbsentEdits{since, may_be_in});
  };
  for (const auto& [path, edits] : work.edits) {
    if (renamed.contains(path)) continue;
    // The file still holds what the last step left, so its edits weren't put aside.
    if (digest_at(work.workspace / path) == edits.back().after) continue;
    // Edits with unknown texts become an empty list, which `add` passes over.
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
