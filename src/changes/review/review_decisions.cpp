#include "changes/review/review_decisions.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <map>
#include <system_error>

#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/files/entries_in.h"
#include "base/git/files_away.h"
#include "base/git/tree_lock.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/change_recorder.h"
#include "changes/review/file_state.h"
#include "changes/review/kept_records.h"
#include "changes/review/moved_files.h"
#include "changes/review/other_branches.h"
#include "changes/review/parked_again.h"
#include "changes/review/staged.h"
#include "changes/review/turn_steps.h"
#include "changes/review/writing.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::string changed(const std::string& file_path) {
  return fill_in("File '{}' changed since its recorded snapshot", file_path);
}

FileMutation mutation_of(const OpenReview& review, const OperationRecord& edit) {
  return {edit.file_path, review.state(edit.before), review.state(edit.after)};
}

// Whether there was a file, and nothing has kept what it held.
bool is_lost(const FileState& state) {
  return state.exists && !state.content && !state.link && state.stored_at.empty();
}

// Whether the file has these edits, so that it would be another one without them.
bool has_edits(const FileState& state, const std::vector<FileMutation>& edits) {
  const auto rest = without(state, edits);
  return rest && !has_same_content(*rest, state);
}

// What has become of edited files that aren't where the records say.
FoundFiles files_gone(const OpenReview& review, const std::vector<const OperationRecord*>& edits) {
  FoundFiles gone;
  if (review.index().connection_id) return gone;
  std::map<fs::path, std::map<fs::path, LostFile>> lost;  // by the trees that they were in
  std::map<fs::path, std::vector<FileMutation>> known;
  std::uint64_t since = std::numeric_limits<std::uint64_t>::max();
  for (const OperationRecord* it : edits) {
    const fs::path place = review.place_of(it->file_path).lexically_normal();
    if (!is_there(place)) bring_files_back(place);
    if (is_there(place)) continue;
    known[place].push_back(mutation_of(review, *it));
    since = std::min(since, it->time_ms());
  }
  // A command that has moved a file has deleted it, as far as the session has that on record. Who
  // rejects nothing but that has the file back where it was.
  for (auto& [place, all] : known) {
    while (!all.empty() && !all.back().after.exists) all.pop_back();
  }
  std::erase_if(known, [](const auto& it) { return it.second.empty(); });
  if (known.empty()) return gone;
  std::map<fs::path, const TurnStep*> found;  // the first that others have done at each place
  std::uint64_t last_ms = 0;
  std::set<std::string> texts;  // that the lost files have had
  const std::string& session = edits.front()->session_id;
  const auto steps = review.steps_since(since - std::min(since, kClockTick));
  for (const TurnSteps& all : steps) {
    for (const TurnStep& it : all.steps) {
      if (!it.file_path) continue;
      const fs::path place = review.place_of(*it.file_path).lexically_normal();
      // What the user has only staged may have come from elsewhere.
      if (!all.session_id.empty() || it.before != it.after) {
        const TurnStep*& first = found.try_emplace(place, &it).first->second;
        if (it.begun_at_ms < first->begun_at_ms) first = &it;
      }
      const auto its = known.find(place);
      if (all.session_id != session || its == known.end() || it.after.empty()) continue;
      fs::path top = top_of(place);
      if (top.empty()) top = review.index().workspace_path;
      lost[top].insert_or_assign(place, LostFile{it});
      last_ms = std::max(last_ms, it.ended_at_ms);
      texts.insert(it.after);
      if (!it.stood.empty()) texts.insert(it.stood);
    }
  }
  // A file is in its own right where it is if somebody has made it there, or has found another text
  // that is older than the last of the edits.
  std::set<fs::path> made;
  for (const auto& [place, first] : found) {
    if (first->found_at_ms <= last_ms && !texts.contains(first->before)) made.insert(place);
  }
  const auto moments = review.moments_since(steps, since);
  for (auto& [top, files] : lost) {
    for (auto& [place, file] : files) file.edits = std::move(known[place]);
    FoundFiles found = find_lost(top, std::move(files), made, moments);
    gone.moved.merge(found.moved);
    gone.last.merge(found.last);
    gone.removed.merge(found.removed);
  }
  return gone;
}

// Edits by the places where their files are now: the records may have one by several paths.
using Edits = std::map<fs::path, std::vector<const OperationRecord*>>;

// Files on their way back to what they were without some edits. Where somebody's work would go with
// them the file stays.
class TakingBack {
 public:
  TakingBack(const OpenReview& review, const FoundFiles& gone)
      : review_(review),
        machine_(review.machine()),
        root_(review.index().workspace_path),
        gone_(gone) {}

  std::uint64_t begun_at_ms() const { return begun_at_ms_; }

  // The edits of one file, in order. Throws Failure when nobody can look at the files.
  void add(const fs::path& place, const std::vector<const OperationRecord*>& edits) {
    std::set<fs::path> names;
    for (const OperationRecord* it : edits) {
      names.insert(review_.place_of(it->file_path).lexically_normal());
    }
    const bool is_moved = !names.contains(place) || names.size() > 1;
    const std::string& path = is_moved ? place.native() : edits.front()->file_path;
    const auto stay = [&](std::string why) { left_.emplace(place, std::move(why)); };
    if (!is_moved && !leads_there(machine_.get(), root_, *edits.front())) {
      return stay(changed(path));
    }
    std::vector<FileMutation> mutations;
    for (const OperationRecord* it : edits) mutations.push_back(mutation_of(review_, *it));
    // The deletion on record was the move itself.
    if (is_moved) std::erase_if(mutations, [](const auto& it) { return !it.after.exists; });
    const FileState& first = mutations.front().before;
    if (is_lost(first))
      return stay(fill_in("What file '{}' held wasn't kept, or is damaged", path));
    FileState present;
    try {
      present = look(machine_.get(), place);
    } catch (const Failure& failure) {
      throw Failure(fill_in("Failed to read file '{}': {}", place.string(), failure.what()));
    }
    auto wanted = without(present, mutations);
    if (!present.exists && mutations.back().after.exists) {
      // Somebody has deleted it since: it comes back as it was last seen, unless that is committed.
      const auto last = gone_.last.find(place);
      wanted = last == gone_.last.end() ? first : without(last->second, mutations);
      if (gone_.removed.contains(place)) wanted = present;
    }
    if (!wanted) return stay(changed(path));
    const FileState& last = mutations.back().after;
    if (!machine_ && !has_same_content(first, last) && !has_same_content(present, last) &&
        (!present.exists || has_same_content(present, *wanted))) {
      absent_.emplace(place, AbsentEdits{edits.front()->time_ms(), [mutations](const auto& state) {
                                           return has_edits(state, mutations);
                                         }});
    }
    files_.push_back({path, place, edits.front()->turn_id, std::move(mutations), present, *wanted,
                      std::move(names), is_moved});
  }

  Rejected apply(const std::string& session_id) {
    for (const auto& [place, branch] : other_branches_with(absent_)) {
      std::erase_if(files_, [&](const File& it) { return it.place == place; });
      left_.emplace(place, fill_in("The changes of file '{}' aren't here but in '{}'",
                                   place.string(), branch));
    }
    if (!files_.empty()) take_back(session_id);
    Rejected rejected;
    if (!files_.empty()) rejected.undo_id = undo_id_;
    for (const File& it : files_) rejected.files.push_back(it.path);
    std::ranges::sort(rejected.files);
    for (const auto& [place, why] : left_) rejected.left.push_back(why);
    rejected.remarks = std::move(remarks_);
    return rejected;
  }

  bool stays(const fs::path& place) const { return left_.contains(place); }
  // What a file held that was taken back.
  const FileState& stood_at(const fs::path& place) const {
    return std::ranges::find(files_, place, &File::place)->present;
  }

 private:
  struct File {
    std::string path;  // as it is on record
    fs::path place;
    std::optional<std::string> first_turn;  // that has edited it
    std::vector<FileMutation> edits;
    FileState present;
    FileState wanted;
    std::set<fs::path> names;  // the places by which its edits are on record
    bool is_moved = false;
  };

  void take_back(const std::string& session_id) {
    // What the session has made may stand where something else was.
    std::ranges::stable_partition(files_, [](const File& it) { return !it.wanted.exists; });
    std::vector<fs::path> folders;
    std::set<fs::path> places;
    std::vector<fs::path> moved;
    for (const File& it : files_) {
      folders.push_back(it.place.parent_path());
      places.insert(it.names.begin(), it.names.end());
      if (it.is_moved) moved.push_back(it.place);
    }
    const auto trees = lock_to_save(machine_ ? std::vector<fs::path>() : folders);
    shield_.emplace();
    UndoScope scope{session_id, root_, {}, undo_id_};
    if (machine_) scope.connection_id = review_.index().connection_id;
    const auto kept = review_.undos().begin(std::move(scope));
    for (File& it : files_) {
      it.present = kept->keep(it.place, it.present, digest_of(it.wanted),
                              it.is_moved ? it.names : std::set<fs::path>());
    }
    keep_records(review_, session_id, places, review_.undos().directory_of(session_id, undo_id_));
    kept->save();
    // The session's steps know only the old place of a moved file. What happens at the new one is
    // on record as the user's writing.
    const auto writing = moved.empty() ? nullptr : review_.user_writes().begin(moved);
    std::vector<File> back;
    for (File& it : files_) {
      try {
        if (!put(it)) throw Failure(changed(it.path));
        back.push_back(std::move(it));
      } catch (const Failure& failure) {
        left_.emplace(it.place, failure.what());
      }
    }
    files_ = std::move(back);
    if (files_.empty()) return kept->forget();
    if (machine_) return;
    std::map<fs::path, TakenBack> taken;
    for (const File& it : files_) taken.emplace(it.place, TakenBack{it.edits, it.present});
    std::map<fs::path, std::string> staged;
    std::map<std::string, std::map<fs::path, std::string>> before;  // by turns
    attempt("changes", "What was staged before isn't known", [&] {
      for (const File& it : files_) {
        const fs::path top = top_of(it.place);
        if (it.is_moved && it.wanted.exists && !top.empty()) {
          staged.emplace(it.place, staged_as_it_is(top, it.place));
        }
        if (!it.first_turn) continue;
        const auto [then, is_new] = before.try_emplace(*it.first_turn);
        if (is_new) then->second = review_.staged_before(session_id, *it.first_turn);
        if (const auto known = then->second.find(it.place); known != then->second.end()) {
          staged.insert(*known);
        }
      }
    });
    for (const fs::path& it : unstage(taken, staged)) {
      remarks_.push_back(fill_in(
          "File '{}' is back, but what is staged of it may still have the changes", it.string()));
    }
  }

  bool put(const File& file) const {
    const FileState &present = file.present, &wanted = file.wanted;
    if (is_same(wanted, present) && wanted.mode == present.mode) return true;
    try {
      return brask::put(machine_.get(), root_, file.place, wanted, present);
    } catch (const std::system_error& error) {
      throw Failure(fill_in(
          wanted.exists ? "Failed to write file '{}': {}" : "Failed to remove file '{}': {}",
          file.place.string(), os_error(error.code())));
    }
  }

  const OpenReview& review_;
  const std::unique_ptr<const RemoteHost> machine_;
  const std::string root_;
  const FoundFiles& gone_;
  const std::uint64_t begun_at_ms_ = now_ms();
  const std::string undo_id_ = new_undo_id();
  // What has gone back is noted, whoever stops waiting: this lasts until the review is saved.
  std::optional<CancelShield> shield_;
  std::vector<File> files_;
  std::vector<std::string> remarks_;        // see Rejected
  std::map<fs::path, std::string> left_;    // why these stay
  std::map<fs::path, AbsentEdits> absent_;  // which their files don't have
};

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
  if (!review.index().sessions.contains(session_id)) return nullptr;
  return &review.edit(session_id);
}

void accept(OpenReview& review, const std::string& session_id, const auto& is_accepted) {
  SessionEdits* const session = find_session(review, session_id);
  if (!session) return;
  std::erase_if(session->operations, [&](const OperationRecord& it) {
    if (!is_accepted(it)) return false;
    review.set_baseline(it.file_path, it.after);
    return true;
  });
  session->updated_at_ms = now_ms();
}

void forget(OpenReview& review, SessionEdits& session, const auto& is_decided) {
  for (const OperationRecord& it : session.operations) {
    if (is_decided(it)) review.keep_baseline(it.file_path);
  }
  std::erase_if(session.operations, is_decided);
  session.updated_at_ms = now_ms();
}

// What becomes of the later edits of a file when an edit is taken back and these stay.
struct LaterEdits {
  std::map<std::string, FileMutation> edits = {};   // by their ids
  std::map<std::string, std::string> digests = {};  // see rewrite_steps()
};

// The steps of the session say what they would without the edits of a file that were taken back. So
// who goes back later knows what he finds. `digests` tells of each state of the file since that
// moment, when the first of them was made, what became of it: the file may have held the same
// before. What stood there tells others whether anybody has written since.
void rewrite_steps(TurnSteps& noted, const OpenReview& review, const std::string& file_path,
                   std::uint64_t since_ms, const std::map<std::string, std::string>& digests,
                   const TakingBack& taking_back, const fs::path& place) {
  const FileState& stood = taking_back.stood_at(place);
  const auto rewrite = [&](std::string& digest) {
    const auto found = digests.find(digest);
    if (found != digests.end()) digest = found->second;
  };
  std::optional<TurnStep> last;
  for (TurnStep& it : noted.steps) {
    if (!it.file_path || !review.is_same_file(*it.file_path, file_path)) continue;
    if (it.ended_at_ms >= since_ms) {
      rewrite(it.before);
      rewrite(it.after);
    }
    last = it;
  }
  // Another chat may be at work, and has done nothing to the file just now.
  if (last) {
    last->begun_at_ms = taking_back.begun_at_ms();
    last->ended_at_ms = now_ms();
    last->found_at_ms = stood.exists ? stood.changed_at_ms : last->ended_at_ms;
    last->before = last->after;
    last->stood = digest_of(stood);
    rewrite(last->stood);
    last->identity = file_identity(place);
    noted.add(*std::move(last));
  }
}

void note_taken_back(TurnSteps& noted, const OpenReview& review, const Edits& edits,
                     const TakingBack& taking_back, const LaterEdits& later) {
  for (const auto& [place, all] : edits) {
    std::set<std::string> names;
    std::map<std::string, std::string> digests;
    for (const OperationRecord* it : all) {
      names.insert(it->file_path);
      const std::string before = digest_of(review.state(it->before));
      const auto earlier = digests.find(before);
      digests[digest_of(review.state(it->after))] =
          earlier == digests.end() ? before : earlier->second;
    }
    if (!later.digests.empty()) digests = later.digests;
    for (const std::string& name : names) {
      rewrite_steps(noted, review, name, all.front()->time_ms(), digests, taking_back, place);
    }
  }
  if (!edits.empty()) noted.save(review.directory());
}

// Parks again what commands had taken from the stash whose edits were taken back.
void park_again(const TurnSteps& noted, const OpenReview& review, const Edits& edits,
                Rejected& rejected) {
  if (review.index().connection_id) return;
  std::set<std::optional<std::string>> turns;
  for (const auto& [place, all] : edits) {
    for (const OperationRecord* it : all) {
      if (may_change_unseen(effect_of(it->tool_name))) turns.insert(it->turn_id);
    }
  }
  if (turns.empty()) return;
  const Parked taken =
      taken_from_stash(noted.steps, [&](const TurnStep& it) { return turns.contains(it.turn_id); });
  const fs::path workspace = review.index().workspace_path;
  Parked parked;
  attempt("changes", "What was parked isn't so again",
          [&] { parked = brask::park_again(workspace, taken); });  // the remarks say what to do
  for (const auto& [entry, reason] : still_taken(workspace, taken)) {
    rejected.remarks.push_back(entry + ": " + reason);
  }
  attempt("changes", "Can't note what is parked again", [&] {
    note_parked_again(review.undos().directory_of(noted.session_id, rejected.undo_id), workspace,
                      parked);
  });  // whoever takes this back finds it parked still
}

// Which of these files commands of the session may have changed since their edits, while others
// were at work there as well: nobody knows whose that is, so it stays.
std::vector<std::string> unclear_files(const TurnSteps& noted, const Edits& edits) {
  std::vector<std::string> unclear;
  for (const auto& [place, all] : edits) {
    const std::string real = without_links(place);
    const bool is_unclear = std::ranges::any_of(noted.steps, [&](const TurnStep& it) {
      return it.end() >= all.front()->time_ms() && std::ranges::count(it.unclear, real) > 0;
    });
    if (is_unclear && is_there(place)) {
      unclear.push_back(fill_in(
          "File '{}' is back, but for what a command may have written there beside others", real));
    }
  }
  return unclear;
}

// Takes back those edits of a session, and forgets them, but for files that stay. `later` is for
// one edit alone.
Rejected reject(OpenReview& review, SessionEdits& session, const auto& is_rejected,
                const LaterEdits& later = {}) {
  std::vector<const OperationRecord*> rejected_edits;
  for (const OperationRecord& it : session.operations) {
    if (is_rejected(it)) rejected_edits.push_back(&it);
  }
  const FoundFiles gone = files_gone(review, rejected_edits);
  const auto place_of = [&](const OperationRecord& it) {
    const fs::path place = review.place_of(it.file_path).lexically_normal();
    const auto now = gone.moved.find(place);
    return now == gone.moved.end() ? place : now->second;
  };
  Edits edits;
  for (const OperationRecord* it : rejected_edits) edits[place_of(*it)].push_back(it);
  TakingBack taking_back(review, gone);
  for (const auto& [place, all] : edits) taking_back.add(place, all);
  Rejected rejected = taking_back.apply(session.session_id);
  std::erase_if(edits, [&](const auto& it) { return taking_back.stays(it.first); });
  auto noted = TurnSteps::read(review.directory(), session.session_id);
  std::ranges::move(unclear_files(noted, edits), std::back_inserter(rejected.remarks));
  note_taken_back(noted, review, edits, taking_back, later);
  park_again(noted, review, edits, rejected);
  forget(review, session, [&](const OperationRecord& it) {
    return is_rejected(it) && !taking_back.stays(place_of(it));
  });
  for (OperationRecord& it : session.operations) {
    const auto known = later.edits.find(it.operation_id);
    if (known == later.edits.end() || !rejected.left.empty()) continue;
    it.before = review.keep(known->second.before);
    it.after = review.keep(known->second.after);
    count_lines(it, known->second.before, known->second.after);
  }
  review.save();
  return rejected;
}

}  // namespace

void accept_session(OpenReview& review, const std::string& session_id) {
  accept(review, session_id, [](const auto&) { return true; });
  review.save_and_clean();
}

void accept_files(OpenReview& review, const EditedFiles& files) {
  for (const auto& [session_id, named] : files) {
    const std::string file_path = review.recorded_path(named);
    accept(review, session_id,
           [&](const auto& it) { return review.is_same_file(it.file_path, file_path); });
  }
  review.save_and_clean();
}

std::string accept_operation(OpenReview& review, const std::string& session_id,
                             const std::string& operation_id) {
  const std::string file_path = review.edit_of(session_id, operation_id).file_path;
  bool is_later = false;
  accept(review, session_id, [&](const OperationRecord& it) {
    const bool is_accepted = !is_later && review.is_same_file(it.file_path, file_path);
    is_later |= it.operation_id == operation_id;
    return is_accepted;
  });
  review.save_and_clean();
  return file_path;
}

Rejected reject_session(OpenReview& review, const std::string& session_id, bool forget_session) {
  review.require_workspace();
  Rejected rejected;
  if (SessionEdits* const session = find_session(review, session_id)) {
    rejected = reject(review, *session, [](const auto&) { return true; });
  } else {
    refuse_unreadable(review, session_id);
  }
  if (forget_session && rejected.left.empty()) review.forget(session_id);
  review.save_and_clean();
  return rejected;
}

Rejected reject_file(OpenReview& review, const std::string& session_id, const std::string& named) {
  review.require_workspace();
  Rejected rejected;
  const std::string file_path = review.recorded_path(named);
  if (SessionEdits* const session = find_session(review, session_id)) {
    rejected = reject(review, *session, [&](const OperationRecord& it) {
      return review.is_same_file(it.file_path, file_path);
    });
  }
  if (!rejected.left.empty()) throw Failure(rejected.left.front());
  if (!rejected.files.empty()) rejected.files = {named};
  review.save_and_clean();
  return rejected;
}

Rejected reject_operation(OpenReview& review, const std::string& session_id,
                          const std::string& operation_id) {
  review.require_workspace();
  const OperationRecord operation = review.edit_of(session_id, operation_id);
  SessionEdits& session = review.edit(session_id);
  const FileMutation refused = mutation_of(review, operation);
  LaterEdits later{.digests = {{digest_of(refused.after), digest_of(refused.before)}}};
  // They stay as if this one had never been: from state to state, what the file `held` becomes what
  // it would have held `instead`.
  FileState held = refused.after, instead = refused.before;
  const auto go_on_to = [&](FileState next) {
    if (is_same(next, held)) return instead;
    const FileMutation done{operation.file_path, next, held};
    auto rest = without(instead, {&done, 1});
    if (!rest) {
      throw Failure(fill_in("Later edits of file '{}' go on from this one. Reject them first",
                            operation.file_path));
    }
    later.digests[digest_of(next)] = digest_of(*rest);
    held = std::move(next);
    return instead = *std::move(rest);
  };
  const auto is_this_one = [&](const auto& it) { return it.operation_id == operation_id; };
  auto record = std::ranges::find_if(session.operations, is_this_one);
  while (++record != session.operations.end()) {
    if (!review.is_same_file(record->file_path, operation.file_path)) continue;
    FileMutation edit = mutation_of(review, *record);
    edit.before = go_on_to(std::move(edit.before));
    edit.after = go_on_to(std::move(edit.after));
    later.edits.emplace(record->operation_id, std::move(edit));
  }
  Rejected rejected = reject(review, session, is_this_one, later);
  if (!rejected.left.empty()) throw Failure(rejected.left.front());
  review.save_and_clean();
  return rejected;
}

Undos::BroughtBack undo(OpenReview& review, const std::string& session_id,
                        const std::string& undo_id, const EventBus& events) {
  review.require_workspace();
  const Undos& undos = review.undos();
  auto done = undos.bring_back(session_id, undo_id);
  const CancelShield shield;
  attempt("changes", "What was rejected counts as the user's", [&] {
    const auto edits =
        exchange_records(review, session_id, done.names, undos.directory_of(session_id, undo_id),
                         undos.directory_of(session_id, done.undo_id));
    for (const OperationRecord& it : edits) events.emit("snapshot://recorded", summary_of(it));
  });
  return done;
}

void forget_undone(OpenReview& review, const std::string& session_id, const IsGone& is_gone,
                   std::optional<std::uint64_t> files_since, const std::set<fs::path>& back) {
  if (files_since) {
    auto noted = TurnSteps::read(review.directory(), session_id);
    const auto is_undone = [&](const TurnStep& it) {
      return it.begun_at_ms >= *files_since && is_gone(it.turn_id, it.turn_index);
    };
    if (std::ranges::any_of(noted.steps, is_undone)) {
      std::erase_if(noted.steps, [&](const TurnStep& it) { return it.file_path && is_undone(it); });
      // What a command has left isn't the doing of another chat that was at work.
      for (TurnStep& it : noted.steps) {
        if (!is_undone(it)) continue;
        it.is_gone = true;
        it.parked = it.unparked = {};
      }
      noted.save(review.directory());
    }
  }
  SessionEdits* const session = find_session(review, session_id);
  if (!session) return;
  std::map<std::string, std::vector<FileMutation>> gone;  // by path
  for (const OperationRecord& it : session->operations) {
    if (is_gone(it.turn_id, it.turn_index)) gone[it.file_path].push_back(mutation_of(review, it));
  }
  std::erase_if(gone, [&](const auto& it) {
    const fs::path place = review.resolve(it.first);
    if (back.contains(without_links(place))) return false;
    const FileState present = look(place);
    const auto rest = without(present, it.second);
    return !rest || !is_same(*rest, present);
  });
  forget(review, *session, [&](const OperationRecord& it) {
    return gone.contains(it.file_path) && is_gone(it.turn_id, it.turn_index);
  });
  review.save_and_clean();
}

}  // namespace brask
