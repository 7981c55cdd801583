#include "changes/review/writing.h"

#include <algorithm>

#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/files/change_time.h"
#include "base/files/is_within.h"
#include "base/files/replace_file.h"
#include "base/git/linked_tree.h"
#include "base/log/attempt.h"
#include "base/text/shell_quote.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/coming_edits.h"
#include "changes/review/command_losses.h"
#include "changes/review/committed_edits.h"
#include "changes/review/remembered_folder.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// On which machine the files are; null for this one.
std::unique_ptr<const RemoteHost> machine_of(const ChangeRecording& recording) {
  return recording.scope.is_remote ? recording.store.open(recording.scope).machine() : nullptr;
}

// Whether a working tree may stand on another commit than at that moment. Each step is in git's
// log, if there is one.
bool may_have_moved(const GitDirectories& git, std::uint64_t since) {
  const std::uint64_t last_step = change_time(git.own / "logs/HEAD");
  return last_step == 0 || last_step + kClockTick >= since;
}

OperationRecord edit_at(const fs::path& path, const TurnOfTool& by) {
  return {.session_id = by.session_id,
          .turn_id = by.turn_id,
          .turn_index = by.turn_number - 1,
          .file_path = path,
          .tool_name = by.tool};
}

// Undoes what an agent says it has done. Nothing when nobody can say where the lines were.
std::optional<FileState> undo_told(const std::vector<ToldEdit>& told, const FileState& present) {
  if (told.empty()) return std::nullopt;
  FileState state = present;
  for (auto edit = told.rbegin(); edit != told.rend(); ++edit) {
    // An agent tells only text. Of a file that has something else nobody knows the old bytes.
    if (edit->old_text && edit->old_text->find("\uFFFD") != std::string::npos) return std::nullopt;
    const std::string& added = edit->new_text;
    const std::size_t at = state.content ? state.content->find(added) : std::string::npos;
    if (at == std::string::npos) return std::nullopt;
    if (state.content == added) {
      if (!edit->old_text) return FileState();
    } else if (added.empty() || state.content->find(added, at + 1) != std::string::npos) {
      return std::nullopt;
    }
    state.content->replace(at, added.size(), edit->old_text.value_or(""));
  }
  return state;
}

// Whether a path has the real one, as seen from a directory that has one as well.
bool is_below(const fs::path& path, const fs::path& real, const fs::path& root,
              const fs::path& real_root) {
  return real == path || real == seen_from(real_root, path, root);
}

// The latest step of the session on each file that has anything of it.
using Steps = std::map<fs::path, TurnStep>;
Steps last_edits(const OpenReview& review, const TurnSteps& noted) {
  Steps last;
  for (const TurnStep& it : noted.steps) {
    const bool counts = it.file_path && (!it.is_gone || !it.turn_id);
    if (counts) last[review.place_of(*it.file_path)] = it;
  }
  return last;
}

}  // namespace

OperationRecord edit_by(const ChangeRecording& recording, const TurnOfTool& by,
                        const std::string& named) {
  const fs::path& root = recording.root;
  const fs::path path = (root / named).lexically_normal();
  OperationRecord edit = edit_at(path, by);
  if (!recording.scope.is_remote) {
    edit.file_path = resolved_path(root, path);
    return edit;
  }
  attempt<Failure>("changes", "Can't tell where " + path.string() + " leads", [&] {
    const auto real = machine_of(recording)->real_paths({path, root});
    if (is_below(path, real[0], root, real[1])) return;
    edit.file_path = seen_from(root, real[0], real[1]);
  });
  return edit;
}

bool leads_there(const RemoteHost* machine, const std::string& root, const OperationRecord& edit) {
  const fs::path path = (fs::path(root) / edit.file_path).lexically_normal();
  if (machine) {
    const auto real = machine->real_paths({path, root});
    return is_below(path, real[0], root, real[1]);
  }
  return is_itself(root, path);
}

Writing::Writing(std::shared_ptr<const ChangeRecording> recording, TurnOfTool by)
    : recording_(std::move(recording)), by_(std::move(by)), remembered_(recording_->beginning) {
  begun_at_ms_ = change_time_from_now();
  // What commands do on another machine nobody can see.
  if (recording_->scope.is_remote) return;
  has_exact_times(recording_->root);
  const bool is_kept = recording_->beside_tool(by_, false);
  if (!is_kept && may_change_unseen(effect_of(by_.tool))) {
    remembered_ = std::make_shared<RememberedFolder>(recording_->root, recording_->kept_until());
  }
  const OpenReview review = recording_->store.open(recording_->scope);
  TurnSteps noted = TurnSteps::read(review.directory(), by_.session_id);
  running_ = note_running(review.directory(), by_.session_id);
  begun_at_ms_ = change_time_from_now();  // before it looks: what comes between isn't its work
  // That clock is behind, and an edit of right before would seem to have come during this.
  for (const TurnStep& it : noted.steps) {
    begun_at_ms_ = std::max(begun_at_ms_, std::min(it.ended_at_ms, now_ms()));
  }
  for (const auto& [place, last] : last_edits(review, noted)) {
    Found& found = found_[place];
    found.last_edit_ms = last.ended_at_ms;
    found.digest = digest_at(place);
    found.state = found.digest == last.after ? glance(place) : look(place);
    found.state.stored_at.clear();
    found.identity = file_identity(place);
  }
  noted.add({.turn_id = by_.turn_id,
             .turn_index = by_.turn_number - 1,
             .begun_at_ms = earliest(),
             .directory = without_links(recording_->root),
             .is_late = by_.begun_at_ms > 0,
             .is_unkept = !is_kept});
  noted.save(review.directory());
}

void Writing::see(const std::string& path, bool is_alone) {
  const OperationRecord edit = edit_by(*recording_, by_, path);
  const fs::path place = edit.file_path;
  Found& found = found_[place];
  if (found.named) return;
  const bool is_removed = by_.tool == "Delete";
  if (is_removed && !recording_->scope.is_remote) {
    for (const auto& [file, loss] : lost_with(place).kept) see(file, false);
    if (is_alone && !has_ended_) {  // nobody asks any more once it's done
      const ExecShellIntent command{"rm -rf " + shell_quote(place.native())};
      *lost_.lock() += surely_lost_by(command, recording_->root);
    }
  }
  found.named = edit;
  if (recording_->scope.is_remote) {
    found.state = look(machine_of(*recording_).get(), place);
    found.digest = digest_of(found.state);
    return;
  }
  // The agent may be at it already, so what can be read at once comes first.
  found.state = look(place);
  try {
    const auto left = is_removed ? std::optional<std::string>("") : std::nullopt;
    found.kept = keep_before(*recording_, by_, place, left, {});
  } catch (const std::exception& failure) {
    *lost_.lock() = lost_for_good(path, failure);
  }
  // That may be half of what comes.
  const std::uint64_t now = is_removed ? 0 : change_time(place);
  if (now != 0 && now != found.state.changed_at_ms) found.kept = nullptr;
  found.state.stored_at = found.kept ? *found.kept : fs::path();
  if (found.kept && is_removed && !is_alone) found.state.content.reset();  // a whole folder may go
  found.digest = digest_of(found.state);
}

void Writing::unname() {
  for (auto& [place, found] : found_) found.named.reset();
  waits_ = true;
}

std::optional<std::string> Writing::end(const std::vector<ToldEdit>& told) {
  if (std::exchange(has_ended_, true)) return std::nullopt;
  const CancelShield shield;
  std::optional<std::string> changed;
  attempt("changes", "Can't note what " + by_.tool + " has changed",
          [&] { changed = record_all(told); });
  // All files are looked at for those that are gone. Nobody waits for that: the review isn't open.
  attempt("changes", "What was moved counts as deleted", [&] { record_moved(); });
  attempt("changes", "What was committed stays up for review", [&] {
    const auto git = git_directories(recording_->root);
    if (recording_->scope.is_remote || !git || !may_have_moved(*git, begun_at_ms_)) return;
    CommittedEdits(recording_->events, earliest())
        .accept([&] { return recording_->store.open(recording_->scope); }, [](const auto&) {});
  });
  return changed;
}

std::optional<std::string> Writing::record_all(const std::vector<ToldEdit>& told) {
  ended_at_ms_ = now_ms();
  const bool is_remote = recording_->scope.is_remote;
  if (!is_remote) recording_->beside_tool(by_, true);
  std::map<fs::path, std::vector<ToldEdit>> told_of;
  for (const ToldEdit& it : told) {
    name(it.path);
    told_of[edit_by(*recording_, by_, it.path).file_path].push_back(it);
  }
  const auto machine = machine_of(*recording_);
  // Without git nobody else knows what a command has found, nor what was in a folder that is gone.
  if (remembered_ && (by_.tool == "Delete" || may_change_unseen(effect_of(by_.tool)))) {
    for (const auto& [file, then] : remembered_->changed_since(earliest())) {
      const OperationRecord edit = edit_by(*recording_, by_, file);
      found_.try_emplace(edit.file_path, Found{then, digest_of(then), then.identity, {}, 0, edit});
      if (by_.begun_at_ms > 0) name(file);  // it may have written before anybody heard of it
    }
  }
  for (auto& [place, found] : found_) {
    if (found.named) found.at_beginning = recording_->before_turn(by_, place);
    if (remembered_ && !found.at_beginning) found.at_beginning = remembered_->find(place);
  }
  std::optional<std::string> changed;
  OpenReview review = recording_->store.open(recording_->scope);
  NewEdits edits(review, by_.session_id, earliest());
  const Steps last = last_edits(review, edits.steps());
  try {
    for (const auto& [place, found] : found_) {
      if (!found.named) continue;
      const auto known = last.find(place);
      const TurnStep* const step = known == last.end() ? nullptr : &known->second;
      const bool is_changed = record(review, edits, machine.get(), place, step, told_of[place]);
      if (is_changed && !changed) changed = place;
    }
    // Who tells exactly what he has changed has changed nothing else.
    is_all_told_ = waits_ || (is_all_told_ && changed);
    for (const auto& [place, step] : is_remote || is_all_told_ ? Steps() : last) {
      const auto found = found_.find(place);
      if (found != found_.end() && found->second.named) continue;
      record(review, edits, nullptr, place, &step, {});
    }
  } catch (...) {
    edits.save(recording_->events);
    throw;
  }
  if (!is_remote) end_step(edits.steps());
  edits.save(recording_->events);
  return changed;
}

// Whether the tool has changed the file.
bool Writing::record(OpenReview& review, NewEdits& edits, const RemoteHost* machine,
                     const fs::path& place, const TurnStep* last,
                     const std::vector<ToldEdit>& told) {
  const auto found = found_.find(place);
  const bool is_named = found != found_.end() && found->second.named;
  // Where a link has come since, the path leads to another file by now.
  if (!machine && !is_itself(recording_->root, place)) return false;
  // Most files haven't changed.
  if (!machine && !is_named && last && found != found_.end() &&
      glance(place).mode == found->second.state.mode && digest_at(place) == last->after) {
    return false;
  }
  FileState present = look(machine, place);
  if (!present.exists) present.changed_at_ms = ended_at_ms_;  // at the latest
  // Kept though the tool hasn't named it, and still the same, since git may have written it anew;
  // or somebody else has on record all that has become of it.
  if (!machine && is_named && told.empty() && present.exists &&
      !may_have_written(found->second.state) &&
      (is_same(found->second.state, present) || is_theirs(review, place, present))) {
    return false;
  }
  const std::string digest = digest_of(present);
  const bool has_other_mode =
      found != found_.end() && found->second.state.mode != present.mode && present.exists;
  const bool is_deletion = by_.tool == "Delete" && !present.exists;
  // Who deletes a file tells all its text. That is undone in an empty one.
  const FileState deleted{.exists = true, .mode = kOwnerOnly, .content = ""};
  std::optional<FileState> undone = undo_told(told, is_deletion ? deleted : present);
  // That goes back, and all else stays: the user may have saved until the agent wrote.
  if (undone) undone->changed_at_ms = 0;
  // But some call a file new so that they overwrite, and who asks has read it before the answer.
  const bool is_exact =
      undone && !undone->content.value_or("").empty() &&
      (is_deletion ? !found->second.state.exists
                   : by_.begun_at_ms > 0 || present.content != told.back().new_text);
  if (is_exact && has_found_done(review, edits, place, told)) return true;
  if (last && digest == last->after && !has_other_mode) return false;
  std::optional<FileState> before = undone;
  if (!is_exact) {
    is_all_told_ &= is_deletion;
    before = this->before(review, place, last, present, is_deletion || !told.empty(), undone);
  }
  if (before && is_same(*before, present)) return false;

  const bool is_in_review = is_named || review.last_edit(by_.session_id, place);
  if (!before && !is_named) return false;
  OperationRecord edit = is_named ? *found->second.named : edit_at(place, by_);
  // What the user has decided on isn't up for review again, nor is what nobody can tell apart.
  if (!before || !is_in_review) {
    edits.note(edit,
               !before                                       ? "?"
               : before->content || !before->exists || !last ? digest_of(*before)
                                                             : last->after,
               before ? before->changed_at_ms : 0, present);
    return false;
  }
  if (is_named && !machine) recording_->heard(place);
  if (!machine && !present.exists && !is_deletion) {
    std::string identity = found == found_.end() ? "" : found->second.identity;
    if (identity.empty() && last) identity = last->identity;
    gone_.emplace(place, Gone{identity, *before});
  }
  if (!before->content) before->content = look_in_place(before->stored_at).content;
  edits.add(std::move(edit), *before, present);
  return true;
}

// An agent that asks nobody may have made several edits before the first is on record, which has
// found the others there. Whether that one has them all now.
bool Writing::has_found_done(OpenReview& review, NewEdits& edits, const fs::path& place,
                             const std::vector<ToldEdit>& told) const {
  const OperationRecord* const last = review.last_edit(by_.session_id, place);
  if (!last || !undo_told(told, review.state(last->after))) return false;
  const auto before = undo_told(told, review.state(last->before));
  if (!before) return false;
  const std::string id = last->operation_id, found = digest_of(review.state(last->before));
  auto& all = review.edit(by_.session_id).operations;
  OperationRecord& edit = *std::ranges::find(all, id, &OperationRecord::operation_id);
  edit.before = review.keep(*before);
  count_lines(edit, *before, review.state(edit.after));
  for (TurnStep& it : edits.steps().steps) {
    if (it.file_path == edit.file_path && it.before == found) it.before = digest_of(*before);
  }
  return true;
}

// The files that the tool has moved are edited ones at their new places as well, so what commands
// write there is on record. It may have written there itself.
void Writing::record_moved() {
  if (gone_.empty()) return;
  std::map<std::string, fs::path> known;
  for (const auto& [place, file] : gone_) known.emplace(file.identity, place);
  const auto moved = find_moved(recording_->root, known, earliest());
  if (moved.empty()) return;
  OpenReview review = recording_->store.open(recording_->scope);
  NewEdits edits(review, by_.session_id, earliest());
  for (const auto& [old, now] : moved) {
    // The user may have decided on it just now, or another tool of the session has been there.
    const OperationRecord* const removal = review.last_edit(by_.session_id, old);
    const OperationRecord* const edit = review.last_edit(by_.session_id, now);
    const auto there = found_.find(now);
    const bool is_known = there != found_.end();
    if (!removal || removal->after.existed || (is_known && there->second.state.exists)) continue;
    if (edit && (!is_known || edit->before.existed)) continue;
    const std::string made =
        edit ? edit->operation_id : "";  // the same file, if it was there before
    const FileState present = look(now);
    OperationRecord move = edit_at(now, by_);
    move.moved_from = old;
    edits.add(std::move(move), gone_.at(old).before, present);
    std::erase_if(review.edit(by_.session_id).operations,
                  [&](const OperationRecord& it) { return it.operation_id == made; });
    edits.steps().steps.back().moved_from = old;
  }
  edits.save(recording_->events);
}

// What the file held before the tool has changed it. Nothing when nobody can tell that from what
// somebody else has done.
std::optional<FileState> Writing::before(const OpenReview& review, const fs::path& place,
                                         const TurnStep* last, const FileState& present,
                                         bool is_told, const std::optional<FileState>& undone) {
  // The last state on record of the session.
  const auto recorded = [&]() -> std::optional<FileState> {
    if (!last) return std::nullopt;
    const OperationRecord* const edit = review.last_edit(by_.session_id, place);
    if (!edit) return std::nullopt;
    FileState state = review.state(edit->after);
    return digest_of(state) == last->after ? std::optional(std::move(state)) : std::nullopt;
  };

  const auto known = found_.find(place);
  const bool is_named = known != found_.end() && known->second.named;
  if (!is_named && is_theirs(review, place, present)) return std::nullopt;
  // The session has edited the file for the first time while the tool ran.
  if (known == found_.end()) return recorded();
  const Found& found = known->second;
  const bool is_last = last && found.digest == last->after;
  if (!is_named) {
    const bool has_edited = last->ended_at_ms != found.last_edit_ms;
    if (!is_last && !has_edited) return found.state;
    auto state = recorded();
    // The user may have decided on it, so that nobody has the content any more.
    if (!state) state = FileState{.exists = !last->after.empty()};
    if (is_last) {
      state->mode = found.state.mode;
      state->changed_at_ms = found.state.changed_at_ms;
    }
    return state;
  }

  // What a tool has removed is kept as it was, unless it has written there first.
  if (by_.tool == "Delete" && !present.exists && found.kept &&
      digest_at(*found.kept) == found.digest) {
    return found.state;
  }
  // The agent calls it new, and has written over it. What is there may be the beginning of that.
  const auto &then = found.state.content, &now = present.content;
  if (undone && !undone->content && then && now && !now->starts_with(*then)) return found.state;
  // The agent may have told of it when it had begun to write already. A file that is being emptied
  // gets a new time only when that is done.
  const bool is_emptied = by_.begun_at_ms > 0 && then == "";
  const bool is_late = ((is_told || !present.exists) && is_same(found.state, present)) ||
                       (!is_last && (is_emptied || may_have_written(found.state)));
  std::optional<FileState> before = found.state;
  if (is_late) {
    const bool is_this_turn = last && last->turn_id == by_.turn_id;
    if (auto state = is_this_turn ? recorded() : std::nullopt) {
      before = std::move(state);
    } else if (found.at_beginning) {
      before = found.at_beginning;
    } else if (found.state.exists && present.exists) {
      if (undone) return undone;
      before->content.reset();
      before->stored_at.clear();
    }
  }
  return undone && (!before || is_same(*before, present)) ? undone : before;
}

// What others have on record of the file since the tool began. The review is open, so no other
// session adds anything. What the user saves right now is told from the edit when that goes back.
std::vector<TurnStep> Writing::others_on(const OpenReview& review, const fs::path& place) const {
  if (recording_->scope.is_remote) return {};
  if (!steps_) steps_ = review.steps_since(earliest());
  return review.steps_of_others(*steps_, by_.session_id, place, earliest());
}

// Whether these steps account for all that has become of a file since the tool began: each has
// found there what was there then, or what another has left. Whether others may have had a part in
// the rest is asked when it's taken back: they may still be at work.
bool Writing::is_theirs(const OpenReview& review, const fs::path& place,
                        const FileState& present) const {
  const auto theirs = others_on(review, place);
  if (theirs.empty()) return false;
  const auto found = found_.find(place);
  const std::string& first = found == found_.end() ? theirs.front().before : found->second.digest;
  const TurnStep& last = std::ranges::max(theirs, {}, &TurnStep::end);
  return (present.changed_at_ms <= last.end() || last.after == digest_of(present)) &&
         std::ranges::all_of(theirs, [&](const TurnStep& it) {
           return it.begun_at_ms <= earliest() + kClockTick || it.before == first ||
                  std::ranges::count(theirs, it.before, &TurnStep::after) > 0;
         });
}

void Writing::end_step(TurnSteps& noted) const {
  const auto this_one = std::ranges::find_if(noted.steps, [&](const TurnStep& it) {
    return !it.file_path && it.turn_id == by_.turn_id && it.begun_at_ms == earliest() &&
           it.ended_at_ms == 0;
  });
  if (this_one == noted.steps.end()) return;
  if (is_all_told_) return void(noted.steps.erase(this_one));
  this_one->ended_at_ms = ended_at_ms_;
}

}  // namespace brask
