/*
 * Works out what a file held before an agent's edits from what the agent itself tells of them.
 * `ToldInTurn::add` gathers the edits of a turn by file, `undo_told` takes edits back from a given
 * state, and `before_told` goes back through the gathered ones until it meets a state that is on
 * record. The edits of a tool must have been added before `before_told` is asked about them, since
 * it expects them at the end of the list.
 */
#include "changes/review/told_edits.h"

#include <algorithm>

#include "changes/review/file_state.h"
#include "changes/review/review_store.h"
#include "changes/review/turn_steps.h"

namespace brask {

namespace fs = std::filesystem;

// Goes from the last edit to the first, as later ones may have changed what earlier ones wrote.
std::optional<FileState> undo_told(const std::vector<ToldEdit>& told, const FileState& present) {
  if (told.empty()) return std::nullopt;
  FileState state = present;
  for (auto edit = told.rbegin(); edit != told.rend(); ++edit) {
    // An agent tells only text. Of a file that has something else nobody knows the old bytes.
    if (edit->old_text && edit->old_text->find("\uFFFD") != std::string::npos) return std::nullopt;
    const std::string& added = edit->new_text;
    const std::size_t at = state.content ? state.content->find(added) : std::string::npos;
    if (at == std::string::npos) return std::nullopt;
    // Unless it is the whole file, the new text must occur exactly once. The search goes on one
    // byte after the first hit, so overlaps count too: "aa" is twice in "aaa". Where text was only
    // removed, nothing marks the place, so that can be undone in an empty file only.
    if (state.content == added) {
      if (!edit->old_text) return FileState();
    } else if (added.empty() || state.content->find(added, at + 1) != std::string::npos) {
      return std::nullopt;
    }
    state.content->replace(at, added.size(), edit->old_text.value_or(""));
  }
  return state;
}

void ToldInTurn::add(const OpenReview& review, const TurnOfTool& by, const fs::path& place,
                     const std::vector<ToldEdit>& told) {
  constexpr std::size_t kMost = 32 << 20;  // bytes
  // Drops the edits of all files, so `known` may be taken only afterwards. The size is tested
  // before adding: one call may exceed the limit, and the next starts afresh.
  if (turn_id != by.turn_id || size > kMost) *this = {.turn_id = by.turn_id};
  File& known = files[place];
  const auto is_there = [&](const auto& id) {
    return review.find_edit(by.session_id, id) != nullptr;
  };
  // The user has decided on what was told before.
  if (!known.operations.empty() && std::ranges::none_of(known.operations, is_there)) known = {};
  for (const ToldEdit& it : told) {
    size += it.new_text.size() + it.old_text.value_or("").size();
    known.edits.push_back(it);
  }
}

BeforeTold before_told(ToldInTurn::File& known, const OpenReview& review,
                       const std::string& session_id, const TurnStep* last,
                       const FileState& present, const FileState& undone,
                       const std::vector<ToldEdit>& told) {
  const auto begin_with = [&](std::size_t first) {
    known.edits.erase(known.edits.begin(),
                      known.edits.begin() + static_cast<std::ptrdiff_t>(first));
    known.operations.clear();
  };
  // Wraps around if `told` hasn't been added to `known` before.
  const std::size_t earlier = known.edits.size() - told.size();
  FileState state = undone;
  // With three edits known and one just told, `at` starts at 2: `undone` is compared first, then
  // the state without the second edit, then without the first. A match means that all before `at`
  // is accounted for, so those are dropped. Leaving at 0 comes before `--at`, which would wrap.
  for (std::size_t at = earlier;; --at) {
    if (last && digest_of(state) == last->after) {
      begin_with(at);
      return {state};
    }
    if (at == 0) break;
    auto before = undo_told({known.edits[at - 1]}, state);
    // An earlier edit can't be found in the text, so only those of this tool go back.
    if (!before) return {undone};
    state = *std::move(before);
  }
  if (known.operations.empty()) return {state};
  // Somebody else may have written between two edits, each of which was seen alone.
  if (const OperationRecord* const edit = review.find_edit(session_id, known.operations.back())) {
    // If the recorded operation ended with the present text, or with one that has these edits
    // already, it had found them all there, and one operation covers the whole.
    const FileState after = review.state(edit->after);
    if (is_same(after, present) || undo_told(told, after)) return {state, true};
  }
  begin_with(earlier);
  return {undone};
}

}  // namespace brask
