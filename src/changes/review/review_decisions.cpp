#include "changes/review/review_decisions.h"

#include <algorithm>
#include <iterator>
#include <ranges>

#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/files/entries_in.h"
#include "base/git/running_hook.h"
#include "base/git/tree_lock.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/process/process_group.h"
#include "base/text/fill_in.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/change_recorder.h"
#include "changes/review/kept_elsewhere.h"
#include "changes/review/kept_records.h"
#include "changes/review/left_in_stash.h"
#include "changes/review/perhaps_his.h"
#include "changes/review/writing.h"
#include "changes/undo/file_state.h"
#include "changes/undo/staged.h"
#include "changes/undo/turn_steps.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::string changed(const std::string& file_path) {
  return fill_in("File '{}' changed since its recorded snapshot", file_path);
}

// Where edited files are now that aren't where the records say.
std::map<fs::path, fs::path> moved_since(const OpenReview& review,
                                         const std::vector<const OperationRecord*>& edits) {
  std::map<fs::path, fs::path> moved;
  if (review.index().connection_id) return moved;
  // A command that has moved a file has deleted it, as far as the session has that on record. Who
  // rejects nothing but that has the file back where it was.
  std::map<fs::path, const OperationRecord*> absent;  // with the first edit
  for (const OperationRecord* it : edits) {
    const fs::path place = review.place_of(it->file_path);
    if (it->after.existed && !is_there(place)) absent.emplace(place, it);
  }
  if (absent.empty()) return moved;
  std::map<std::string, fs::path> known;  // whoever has written them; see file_identity()
  std::map<fs::path, bool> is_left;       // whether the session has left a file at each place
  for (const TurnSteps& all : review.steps_since(edits.front()->time_ms())) {
    for (const TurnStep& it : all.steps) {
      if (!it.file_path) continue;
      const fs::path place = review.place_of(*it.file_path);
      if (all.session_id == edits.front()->session_id) {
        known.insert_or_assign(it.identity, place);
        is_left[place] = !it.after.empty();
      } else {
        known.emplace(it.identity, place);  // it may have been moved since
      }
      if (it.moved_from.empty()) continue;
      for (const auto& [old, first] : absent) {
        const auto last = moved.find(old);
        const bool is_next = (last == moved.end() ? old : last->second) == it.moved_from;
        if (is_next && it.ended_at_ms > first->time_ms()) moved[old] = place;
      }
    }
  }
  // Somebody else may have moved them on from there.
  std::map<fs::path, std::map<std::string, fs::path>> lost;  // by the trees that they were in
  for (const auto& [identity, place] : known) {
    if (is_there(place) || !is_left[place]) continue;
    const fs::path top = top_of(place);
    lost[top.empty() ? fs::path(review.index().workspace_path) : top].emplace(identity, place);
  }
  for (const auto& [top, files] : lost) {
    const auto found = find_moved(top, files, edits.front()->time_ms());
    // Once it's written anew nobody would know it.
    std::vector<ProjectMove> moves;
    for (const auto& [place, now] : found) moves.push_back({place, now});
    TurnSteps::follow(review.directory(), moves);
    for (const auto& [old, first] : absent) {
      const auto last = moved.find(old);
      const auto now = found.find(last == moved.end() ? old : last->second);
      if (now != found.end()) moved[old] = now->second;
    }
  }
  // What the session has deleted in the end comes back where it was at first.
  std::erase_if(moved, [&](const auto& it) { return !is_there(it.second) && !is_left[it.second]; });
  return moved;
}

// A file on its way back to what it was without some edits. Where somebody's work would go with
// them it stays.
struct GoingBack {
  std::vector<const OperationRecord*> records = {};  // of the edits, in order
  std::string path = {};                             // as it is on record
  std::set<fs::path> names = {};                     // the places where the records have it
  bool is_moved = false;
  std::vector<FileMutation> edits = {};
  FileState present = {}, wanted = {};
  std::string held = {};        // the digest of what is present
  std::string stays = {};       // why
  bool has_collisions = false;  // others have changed some of the lines, which stay
  bool is_unclear = false;      // nobody knows whose some of the changes are, which stay as well
  std::vector<ChangeBeside> beside = {};  // that the user may have made as well
};
// By the places where they are now: the records may have one by several paths.
using Files = std::map<fs::path, GoingBack>;

// Edits of a session that go, and what is known of them.
struct Rejection {
  OpenReview& review;
  SessionEdits& session;
  std::unique_ptr<const RemoteHost> machine = review.machine();
  TurnSteps noted = TurnSteps::read(review.directory(), session.session_id);
  UndoScope scope = {.session_id = session.session_id,
                     .root = review.index().workspace_path,
                     .connection_id = review.index().connection_id,
                     .record = ReviewFiles::edits_path(review.directory(), session.session_id)};
  std::vector<TurnSteps> steps = {};  // of everybody, since the first of the edits
  std::set<std::string> turns = {};   // that have made them
  Files files = {};
  std::map<fs::path, Index> indexes = {};

  // Git's, as it was when the rejection began. Throws Failure.
  const Index& index_of(const fs::path& top) { return indexes.try_emplace(top, top).first->second; }
  fs::path kept() const { return review.undos().directory_of(scope.session_id, scope.id); }
};

// The tool that has left that, and hasn't told exactly what it did. Null where there was none.
const TurnStep* tool_behind(const TurnStep& left, const Rejection& all) {
  const auto tool = std::ranges::find_if(all.noted.steps, [&](const TurnStep& it) {
    return !it.file_path && left.was_left_by_tool(it.begun_at_ms, it.end());
  });
  return tool == all.noted.steps.end() ? nullptr : &*tool;
}

// What a command of the session has left in a file, or whoever was at work beside it; and what
// another tool has that may have begun before anybody looked. Null for other edits, and where no
// step is known: a tool may have left several files at the same moment, and they may have other
// names now.
const TurnStep* left_by_command(const OperationRecord& edit, const Rejection& all) {
  const TurnStep* found = nullptr;
  for (const TurnStep& it : all.noted.steps) {
    if (!it.file_path || it.ended_at_ms != edit.time_ms()) continue;
    if (!found || all.review.is_same_file(*it.file_path, edit.file_path)) found = &it;
  }
  if (!found || may_change_unseen(effect_of(edit.tool_name))) return found;
  const TurnStep* const tool = tool_behind(*found, all);
  return tool && tool->is_late ? found : nullptr;
}

// Whether somebody else may have had a part in that: he was at work there meanwhile.
bool may_be_of_others(const TurnStep& left, const Rejection& all) {
  const TurnStep* const command = tool_behind(left, all);
  if (!command) return false;
  const fs::path then = all.review.place_of(*left.file_path), real = without_links(then);
  const std::uint64_t begin = command->begun_at_ms, end = left.begun_at_ms;
  const auto may_have_written = [&](const TurnStep& it) {
    return AtWork{it.begun_at_ms, it.end(), it.directory.value_or("")}.on(real, begin, end) &&
           (!it.file_path || *it.file_path == real || all.review.is_same_file(*it.file_path, then));
  };
  return std::ranges::any_of(all.steps, [&](const TurnSteps& others) {
    return others.session_id != all.session.session_id &&
           std::ranges::any_of(others.steps, may_have_written);
  });
}

// Finds out what the file is to hold. Gives why it stays, if it does. Throws Failure when nobody
// can look at it.
std::string plan(GoingBack& file, const fs::path& place, const Rejection& all) {
  const OpenReview& review = all.review;
  const RemoteHost* const machine = all.machine.get();
  const std::string& root = review.index().workspace_path;
  for (const OperationRecord* it : file.records) {
    file.names.insert(review.place_of(it->file_path));
    const TurnStep* const left = machine ? nullptr : left_by_command(*it, all);
    // What a command has removed comes back all the same.
    if (left && it->after.existed && may_be_of_others(*left, all)) {
      file.is_unclear = true;
      continue;
    }
    if (left) file.beside.push_back({place.lexically_relative(root), left->begun_at_ms});
    file.edits.push_back(review.mutation(*it));
    // What was moved away from a place that gets its own file back isn't to be there twice.
    const auto& old = it->moved_from;
    if (old && place != *old && all.files.contains(*old)) file.edits.back().before = {};
  }
  file.is_moved = !file.names.contains(place) || file.names.size() > 1;
  file.path = file.is_moved ? place.native() : file.records.front()->file_path;
  if (file.is_moved) {  // the deletion on record was the move itself
    std::erase_if(file.edits, [](const FileMutation& it) { return !it.after.exists; });
  } else if (!leads_there(machine, root, *file.records.front())) {
    return changed(file.path);
  }
  if (file.edits.empty()) return changed(file.path);
  const FileState& first = file.edits.front().before;
  if (first.exists && !first.content && !first.link && first.stored_at.empty()) {
    return fill_in("What file '{}' held wasn't kept, or is damaged", file.path);
  }
  file.present = or_say(fill_in("Failed to read file '{}'", place.string()),
                        [&] { return look(machine, place); });
  auto wanted = without(file.present, file.edits, &file.has_collisions);
  if (file.has_collisions && is_same(*wanted, file.present)) wanted.reset();
  if (!file.present.exists && file.edits.back().after.exists) {
    wanted = first;  // somebody has deleted it since
  }
  if (!wanted) return changed(file.path);
  file.wanted = *std::move(wanted);
  return "";
}

// Files stay in which a merge has met a conflict since the edits: without these the work of the
// other side would be gone as well, and what is left would pass for settled.
// And what a program adds to a file that it has open would go into one that is no more.
void leave_unsettled(Rejection& all) {
  const auto being_written = files_being_written(without_links(all.review.index().workspace_path));
  for (auto& [place, file] : all.files) {
    if (being_written.contains(without_links(place))) {
      file.stays = fill_in("Another program is writing file '{}'", place.string());
    }
    const fs::path top = top_of(place);
    if (top.empty()) continue;
    std::string staged;
    attempt("changes", "Nobody knows which files are in conflict",
            [&] { staged = all.index_of(top).of(place.lexically_relative(top).native()); });
    if (staged == Index::kConflict &&
        (file.edits.empty() || !has_marks(file.edits.front().before.content.value_or("")))) {
      file.stays = fill_in("File '{}' is in conflict in Git. Settle that first", place.string());
    }
  }
}

// Files stay that a hook of git may have put aside: their edits come back in a moment. To be asked
// before anybody looks at the files, since it may end then.
void leave_put_aside(Rejection& all) {
  std::map<fs::path, std::optional<RunningHook>> hooks;  // by the trees
  for (auto& [place, file] : all.files) {
    const fs::path top = top_of(place);
    if (top.empty()) continue;
    const auto [known, is_new] = hooks.try_emplace(top);
    if (is_new) known->second = running_hook(top);
    const auto& hook = known->second;
    if (!hook || !hook->put_aside.contains(without_links(place))) continue;
    file.stays = may_have_put_aside(*hook, fill_in("changes of file '{}'", place.string()));
  }
}

// Files stay that have none of the edits while git keeps these elsewhere: who hears "rejected"
// would publish that branch, or bring back from the stash what nobody looks at any more.
void leave_kept_elsewhere(Rejection& all, std::uint64_t since_ms) {
  std::map<fs::path, EditsOfFiles> absent;  // by the trees
  for (const auto& [place, file] : all.files) {
    if (!file.stays.empty()) continue;
    const bool is_gone = !file.present.exists && file.edits.back().after.exists;
    if (!is_gone && !is_same(file.wanted, file.present)) continue;
    const fs::path top = top_of(place);
    if (!top.empty()) absent[top].emplace(place.lexically_relative(top), file.edits);
  }
  for (const auto& [top, edits] : absent) {
    for (const auto& [path, branch] : kept_elsewhere(top, since_ms, edits)) {
      GoingBack& file = all.files.at(top / path);
      if (!branch.empty()) {
        file.stays = fill_in(
            "The changes of file '{}' aren't here but on the branch '{}'. Change them there "
            "by hand, or accept them",
            file.path, branch);
      } else if (!has_same_content(file.present, file.edits.back().after)) {
        // What an agent has parked itself is on record.
        file.stays = fill_in(
            "The changes of file '{}' are parked in Git, by \"git stash\" or until a rebase ends. "
            "Bring them back or drop them there first",
            file.path);
      }
    }
  }
}

// Gives the files what they are to hold, but for those that somebody has just changed. What has
// gone back is to be noted, whoever stops waiting: the shield is up from then on. `note` does so as
// the last step.
void take_back(Rejection& all, std::optional<CancelShield>& shield,
               const std::function<void()>& note) {
  std::vector<Replacement> going;
  std::vector<fs::path> folders;
  for (auto& [place, file] : all.files) {
    if (!file.stays.empty()) continue;
    file.held = digest_of(file.present);
    // Where others have moved a file the session's steps don't know it. What happens there is on
    // record as the user's writing.
    going.push_back({.place = place,
                     .present = file.present,
                     .wanted = file.wanted,
                     .names = file.is_moved ? file.names : std::set<fs::path>(),
                     .is_his = !file.names.contains(place)});
    folders.push_back(place.parent_path());
  }
  if (going.empty()) return note();
  const auto trees = lock_to_save(all.machine ? std::vector<fs::path>() : folders);
  shield.emplace();
  const Undos& undos = all.review.undos();
  undos.replace(all.scope, std::move(going), all.machine.get(), [&](const Undos::Stayed& stayed) {
    for (const auto& [place, refusal] : stayed) {
      GoingBack& file = all.files.at(place);
      const char* const what =
          file.wanted.exists ? "Failed to write file '{}': {}" : "Failed to remove file '{}': {}";
      file.stays = refusal.empty() ? changed(file.path) : fill_in(what, place.string(), refusal);
    }
    note();
  });
  if (all.files.empty()) undos.forget(all.scope.session_id, all.scope.id);
}

// What goes of each file, by the trees, and by all names by which an index may have it.
std::map<fs::path, EditsOfFiles> edits_by_tree(const Rejection& all) {
  std::map<fs::path, std::vector<FileMutation>> taken;
  for (const auto& [place, it] : all.files) {
    std::vector<FileMutation> edits = it.edits;
    const FileState& last = edits.back().after;
    if (last.exists && !it.present.exists) edits.push_back({it.path, last, {}});  // by somebody
    for (const fs::path& name : it.names) taken.try_emplace(name, edits);
    taken.insert_or_assign(place, std::move(edits));
  }
  for (const TurnStep& it : all.noted.steps | std::views::reverse) {
    const auto now = it.moved_from.empty() ? taken.end() : taken.find(*it.file_path);
    if (now != taken.end()) taken.emplace(it.moved_from, now->second);
  }
  std::map<fs::path, EditsOfFiles> trees;
  for (const auto& [place, edits] : taken) {
    const fs::path top = top_of(place);
    if (!top.empty()) trees[top].emplace(place.lexically_relative(top), edits);
  }
  return trees;
}

// What a working tree was like when these turns began, and since. Empty unless that is known of
// each.
std::vector<CheckpointSnapshot> moments_since(const Rejection& all, const fs::path& top) {
  const CheckpointStore* const checkpoints = all.review.checkpoints();
  const std::string& session = all.session.session_id;
  std::vector<CheckpointSnapshot> moments;
  if (!checkpoints) return moments;
  std::uint64_t begin = now_ms();
  for (const std::string& turn : all.turns) {
    auto then = checkpoints->at_turn(session, turn, TurnCheckpointBoundary::before_turn);
    if (!then || then->index_of() != top) return {};
    begin = std::min(begin, then->captured_at_ms);
    moments.push_back(*std::move(then));
    then = checkpoints->at_turn(session, turn, TurnCheckpointBoundary::after_turn);
    if (then && then->index_of() == top) moments.push_back(*std::move(then));
  }
  for (TurnCheckpointRecord& it : checkpoints->list_in_turns(session)) {
    const bool is_meant = it.workspace_path == top && it.captured_at_ms > begin;
    if (is_meant) moments.push_back(std::move(it.snapshot));
  }
  std::ranges::stable_sort(moments, {}, &CheckpointSnapshot::captured_at_ms);
  return moments;
}

// Files get the same treatment in the index as on the disk. What commands of these turns have
// staged of others isn't staged any more either, once nothing of the session is up for review.
// Gives what the user has to hear of that.
std::vector<std::string> unstage_edits(Rejection& all) {
  std::vector<std::string> remarks;
  for (auto& [top, edits] : edits_by_tree(all)) {
    const auto whose = [&](const fs::path& place, std::uint64_t begin, std::uint64_t end) {
      const bool is_edited = edits.contains(place.lexically_relative(top).native());
      if (!is_edited && !all.session.operations.empty()) return Whose::others;
      bool ran_own = false, ran_beside = false;
      for (const TurnSteps& its : all.steps) {
        const bool is_own = its.session_id == all.session.session_id;
        for (const TurnStep& it : its.steps) {
          if (it.file_path) {
            ran_beside |= !is_own && it.is_claim() && begin <= it.end() &&
                          all.review.place_of(*it.file_path) == place;
          } else if (begin < it.end() && it.begun_at_ms < end) {
            const bool is_meant = is_own && all.turns.contains(it.turn_id.value_or(""));
            const bool is_there = !it.directory || is_within(place, *it.directory);
            (is_meant ? ran_own : ran_beside) |= is_meant || is_there;
          }
        }
      }
      return !ran_own ? Whose::others : ran_beside ? Whose::unclear : Whose::turns;
    };
    std::set<std::string> unclear;
    const bool is_done = attempt("changes", "What was taken back may still be staged", [&] {
      const Index& index = all.index_of(top);
      Staged before = staged_before(index, moments_since(all, top), whose, edits, unclear);
      unclear.merge(unstage(index, edits, std::move(before), all.kept()));
    });
    if (!is_done) {  // somebody else may be at work in the index
      for (const auto& [path, gone] : edits) unclear.insert(path);
    }
    for (const std::string& it : unclear) {
      const char* const what =
          edits.contains(it)
              ? "File '{}' is back, but what is staged of it may still have the changes"
              : "File '{}' stays staged, by a command or by somebody else";
      remarks.push_back(fill_in(what, (top / it).string()));
    }
  }
  return remarks;
}

// The user may believe that nothing was changed.
void refuse_unreadable(const OpenReview& review, const std::string& session_id) {
  const fs::path edits = ReviewFiles::edits_path(review.directory(), session_id);
  for (const fs::path& it : entries_in(edits.parent_path())) {
    if (it.native().starts_with(edits.native() + ".unreadable-")) {
      throw Failure(fill_in("The records of these changes can't be read. They are kept as '{}'",
                            it.string()));
    }
  }
}

// Null when there is no such session.
SessionEdits* find_session(OpenReview& review, const std::string& session_id) {
  // Records that nobody changes stay known to those who come next.
  return review.index().sessions.contains(session_id) ? &review.edit(session_id) : nullptr;
}

void forget(SessionEdits& session, const auto& is_decided) {
  std::erase_if(session.operations, is_decided);
  session.updated_at_ms = now_ms();
}

void accept(OpenReview& review, const std::string& session_id, const auto& is_accepted) {
  SessionEdits* const session = find_session(review, session_id);
  if (!session) return;
  forget(*session, is_accepted);
  review.save();
}

// A rejection is a step of its own, and nobody's turn: who goes back later leaves it to the user.
// Where lines of an edit stay it's still the doing of its turn.
void note_taken_back(Rejection& all, std::uint64_t begun_at_ms) {
  if (all.files.empty()) return;
  const OpenReview& review = all.review;
  std::set<std::pair<std::uint64_t, fs::path>> gone;
  std::vector<OperationRecord> edits;
  std::vector<TurnStep> steps;
  for (const auto& [place, file] : all.files) {
    for (const OperationRecord* it : file.records) {
      edits.push_back(*it);
      const bool is_whole = !file.has_collisions && !file.is_unclear;
      if (is_whole) gone.emplace(it->time_ms(), review.place_of(it->file_path));
    }
  }
  for (TurnStep& it : all.noted.steps) {
    if (it.is_gone || !it.file_path) continue;
    it.is_gone = gone.contains({it.ended_at_ms, review.place_of(*it.file_path)});
    if (it.is_gone) steps.push_back(it);
  }
  for (const auto& [place, file] : all.files) {
    all.noted.add({.turn_index = file.records.back()->turn_index,
                   .begun_at_ms = begun_at_ms,
                   .ended_at_ms = now_ms(),
                   .file_path = file.path,
                   .before = file.held,
                   .after = digest_of(file.wanted),
                   .identity = file_identity(place),
                   .is_gone = true});
  }
  note_decided(review, std::move(edits), std::move(steps), all.kept());
}

// Names what has become of the stash since the first turn began whose commands' edits have gone.
void name_stash(const Rejection& all, Rejected& rejected) {
  const OperationRecord* first = nullptr;
  for (const auto& [place, file] : all.files) {
    for (const OperationRecord* it : file.records) {
      const bool is_earlier = !first || it->time_ms() < first->time_ms();
      if (is_earlier && may_change_unseen(effect_of(it->tool_name))) first = it;
    }
  }
  const CheckpointStore* const checkpoints = all.review.checkpoints();
  if (!first || !checkpoints) return;
  const auto then = checkpoints->at_turn(all.session.session_id, first->turn_id.value_or(""),
                                         TurnCheckpointBoundary::before_turn);
  if (!then) return;
  const auto ran = [&](std::uint64_t begin, std::uint64_t end) {
    return std::ranges::any_of(all.noted.steps, [&](const TurnStep& it) {
      return !it.file_path && begin <= it.end() && it.begun_at_ms <= end + kClockTick;
    });
  };
  const auto is_back = [&](const std::string& path) {
    return all.files.contains(all.review.place_of(path));
  };
  for (const auto& [entry, reason] : changed_stash(*then, ran, is_back)) {
    rejected.remarks.push_back(entry + ": " + reason);
  }
}

// Takes back those edits of a session, and forgets them, but for files that stay.
Rejected reject(OpenReview& review, const std::string& session_id, const auto& is_rejected) {
  std::vector<const OperationRecord*> edits;
  for (const OperationRecord& it : review.edits_of(session_id)) {
    if (is_rejected(it)) edits.push_back(&it);
  }
  if (edits.empty()) return {};
  SessionEdits& session = review.edit(session_id);
  const auto moved = moved_since(review, edits);
  const auto place_now = [&](const OperationRecord& it) {
    const fs::path place = review.place_of(it.file_path);
    const auto now = moved.find(place);
    return now == moved.end() ? place : now->second;
  };
  Rejection all{review, session};
  Files& files = all.files;
  for (const OperationRecord* it : edits) {
    files[place_now(*it)].records.push_back(it);
    all.turns.insert(it->turn_id.value_or(""));
  }
  const std::uint64_t begun_at_ms = now_ms();
  // The command that has made the first of them may have begun long before.
  const auto first = std::ranges::find(all.noted.steps, edits.front()->turn_id, &TurnStep::turn_id);
  all.steps = review.steps_since(first == all.noted.steps.end() ? edits.front()->time_ms()
                                                                : first->begun_at_ms);
  if (!all.machine) leave_put_aside(all);
  for (auto& [place, it] : files) {
    if (it.stays.empty()) it.stays = plan(it, place, all);
  }
  if (!all.machine) {
    leave_unsettled(all);
    leave_kept_elsewhere(all, edits.front()->time_ms());
  }
  // What was moved to the place of one that stays would be lost.
  for (bool has_more = true; std::exchange(has_more, false);) {
    for (auto& [place, file] : files) {
      for (const OperationRecord* it : file.records) {
        const auto old = it->moved_from ? files.find(*it->moved_from) : files.end();
        if (old == files.end() || old->second.stays.empty() || !file.stays.empty()) continue;
        file.stays = changed(file.path);
        has_more = true;
      }
    }
  }
  Rejected rejected;
  const auto note = [&] {
    for (const auto& [place, it] : files) {
      if (!it.stays.empty()) rejected.left.push_back(it.stays);
    }
    std::erase_if(files, [](const auto& it) { return !it.second.stays.empty(); });
    if (!files.empty()) rejected.undo_id = all.scope.id;
    std::vector<ChangeBeside> beside;
    for (const auto& [place, file] : files) {
      rejected.files.push_back(file.path);
      const std::size_t said = rejected.remarks.size();
      const auto say = [&](const char* what) {
        rejected.remarks.push_back(fill_in(what, without_links(place).string()));
      };
      if (file.has_collisions) {
        say("File '{}' is back, but for lines that somebody has changed since");
      }
      // Nobody knows whose that is, so it stays.
      if (file.is_unclear && is_there(place)) {
        say("File '{}' is back, but for what a command may have written there beside others");
      }
      rejected.has_whole |= rejected.remarks.size() == said;
      rejected.is_missing |=
          !file.present.exists && !file.wanted.exists && file.edits.back().after.exists;
      if (!file.is_unclear) std::ranges::copy(file.beside, std::back_inserter(beside));
    }
    std::ranges::sort(rejected.files);
    rejected.perhaps_his = perhaps_his(std::move(beside), {});
    note_taken_back(all, begun_at_ms);
    name_stash(all, rejected);
    forget(session, [&](const OperationRecord& it) {
      return is_rejected(it) && files.contains(place_now(it));
    });
    if (!all.machine && !files.empty()) {
      std::ranges::move(unstage_edits(all), std::back_inserter(rejected.remarks));
    }
    if (!files.empty()) session.undo_id = all.scope.id;
    review.save();
    // Only now that it's decided: what is taken out of a file twice does no harm, but who goes back
    // leaves what counts as gone.
    if (files.empty()) return;
    attempt("changes", "What was rejected counts as the turns'",
            [&] { all.noted.save(review.directory()); });
  };
  std::optional<CancelShield> shield;
  take_back(all, shield, note);
  return rejected;
}

}  // namespace

void accept_session(OpenReview& review, const std::string& session_id) {
  accept(review, session_id, [](const auto&) { return true; });
}

void accept_file(OpenReview& review, const std::string& session_id, const std::string& file_path) {
  accept(review, session_id, review.edits_file(session_id, review.recorded_path(file_path)));
}

void accept_edits(OpenReview& review, const EditsOfSessions& edits) {
  for (const auto& [session_id, ids] : edits) {
    accept(review, session_id, [&](const auto& it) { return ids.contains(it.operation_id); });
  }
}

std::string accept_operation(OpenReview& review, const std::string& session_id,
                             const std::string& operation_id) {
  const std::string file_path = review.edit_of(session_id, operation_id).file_path;
  const auto files = review.files_of_edits(session_id);
  bool is_later = false;
  accept(review, session_id, [&](const OperationRecord& it) {
    const bool is_accepted = !is_later && files.at(it.operation_id) == files.at(operation_id);
    is_later |= it.operation_id == operation_id;
    return is_accepted;
  });
  return file_path;
}

Rejected reject_session(OpenReview& review, const std::string& session_id, bool forget_session) {
  review.require_workspace();
  if (!review.index().sessions.contains(session_id)) refuse_unreadable(review, session_id);
  const Rejected rejected = reject(review, session_id, [](const auto&) { return true; });
  if (forget_session && rejected.left.empty()) review.forget(session_id);
  review.save_and_clean();
  return rejected;
}

Rejected reject_file(OpenReview& review, const std::string& session_id, const std::string& named) {
  review.require_workspace();
  Rejected rejected =
      reject(review, session_id, review.edits_file(session_id, review.recorded_path(named)));
  // It may be back in one place, and stay in another to which it was moved.
  if (rejected.files.empty() && !rejected.left.empty()) throw Failure(rejected.left.front());
  std::ranges::copy(rejected.left, std::back_inserter(rejected.remarks));
  if (rejected.is_missing) {
    rejected.remarks.push_back(fill_in(
        "File '{}' isn't there any more. If it was moved, it still has the changes", named));
  }
  if (!rejected.files.empty()) rejected.files = {named};
  review.save_and_clean();
  return rejected;
}

Rejected reject_operation(OpenReview& review, const std::string& session_id,
                          const std::string& operation_id) {
  review.require_workspace();
  const FileMutation edit = review.mutation(review.edit_of(session_id, operation_id));
  const std::string& path = edit.path;
  Rejected rejected = reject(review, session_id, [&](const OperationRecord& it) {
    return it.operation_id == operation_id;
  });
  if (!rejected.left.empty()) {
    // It may be somebody else who has gone on from it.
    const FileState last = review.mutation(*review.last_edit(session_id, path)).after;
    throw Failure(
        without(last, {&edit, 1})
            ? rejected.left.front()
            : fill_in("Later edits of file '{}' go on from this one. Reject them first", path));
  }
  review.save_and_clean();
  return rejected;
}

Undos::BroughtBack undo(OpenReview& review, const std::string& session_id,
                        const std::string& undo_id, const EventBus& events) {
  review.require_workspace();
  const Undos& undos = review.undos();
  const std::vector<fs::path> places = undos.places(session_id, undo_id);
  const fs::path kept = undos.directory_of(session_id, undo_id);
  const auto finish = [&](Undos::BroughtBack& done) {
    const CancelShield shield;
    const fs::path other = undos.directory_of(session_id, done.undo_id);
    std::set<fs::path> stay(places.begin(), places.end());
    for (const fs::path& it : done.back) stay.erase(it);
    try {
      exchange_staged(kept, other, stay);
    } catch (const std::exception& failure) {
      done.reasons.emplace("git index", failure.what());
    }
    for (const auto& it : exchange_decided(review, session_id, done.names, kept, other)) {
      events.emit("snapshot://recorded", summary_of(it));
    }
  };
  return undos.bring_back(session_id, undo_id, finish,
                          ReviewFiles::edits_path(review.directory(), session_id));
}

void forget_undone(OpenReview& review, const std::string& session_id, const IsGone& is_gone,
                   std::optional<std::uint64_t> files_since, const std::set<fs::path>& back,
                   const fs::path& kept) {
  auto noted = TurnSteps::read(review.directory(), session_id);
  std::vector<TurnStep> steps;
  for (TurnStep& it : noted.steps) {
    // What they have left isn't the doing of another chat that was at work.
    const bool goes =
        files_since && it.begun_at_ms >= *files_since && is_gone(it.turn_id, it.turn_index);
    if (goes && !std::exchange(it.is_gone, true)) steps.push_back(it);
  }
  std::map<std::string, std::vector<FileMutation>> gone;  // by path
  for (const OperationRecord& it : review.edits_of(session_id)) {
    if (is_gone(it.turn_id, it.turn_index)) gone[it.file_path].push_back(review.mutation(it));
  }
  std::erase_if(gone, [&](const auto& it) {
    const fs::path place = review.resolve(it.first);
    if (back.contains(without_links(place))) return false;
    const FileState present = look_in_place(place);
    bool has_collisions = false;  // nobody could take back what is left of these
    const auto rest = without(present, it.second, &has_collisions);
    return !rest || !is_same(*rest, present);
  });
  const auto is_undone = [&](const OperationRecord& it) {
    return gone.contains(it.file_path) && is_gone(it.turn_id, it.turn_index);
  };
  std::vector<OperationRecord> edits;
  std::ranges::copy_if(review.edits_of(session_id), std::back_inserter(edits), is_undone);
  if (!kept.empty()) note_decided(review, std::move(edits), steps, kept);
  if (!steps.empty()) noted.save(review.directory());
  SessionEdits* const session = find_session(review, session_id);
  if (!session) return;
  forget(*session, is_undone);
  review.save_and_clean();
}

}  // namespace brask
