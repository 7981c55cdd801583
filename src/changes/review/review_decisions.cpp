#include "changes/review/review_decisions.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <system_error>
#include <vector>

#include "base/async/cancel.h"
#include "base/git/tree_lock.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/time/wall_clock.h"
#include "changes/review/change_recorder.h"
#include "changes/review/file_state.h"
#include "changes/review/kept_records.h"
#include "changes/review/staged.h"
#include "changes/review/turn_steps.h"
#include "changes/review/writing.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::uint64_t now_ms() { return static_cast<std::uint64_t>(unix_milliseconds()); }

std::string changed(const std::string& file_path) {
  return fill_in("File '{}' changed since its recorded snapshot", file_path);
}

FileMutation mutation_of(const OpenReview& review, const OperationRecord& edit) {
  return {edit.file_path, review.state(edit.before), review.state(edit.after)};
}

// Whether nobody knows what there was.
bool is_lost(const FileState& state) {
  return state.exists && !state.content && !state.link && state.stored_at.empty();
}

// Files on their way back to what they were without some edits. Where somebody's work would go with
// them the file stays.
class TakingBack {
 public:
  explicit TakingBack(const OpenReview& review)
      : review_(review), machine_(review.machine()), root_(review.index().workspace_path) {}

  std::uint64_t begun_at_ms() const { return begun_at_ms_; }

  // The edits of one file, in order. Throws Failure when nobody can look at the files.
  void add(const fs::path& place, const std::vector<const OperationRecord*>& edits) {
    const std::string& path = edits.front()->file_path;
    const auto stay = [&](std::string why) { left_.emplace(place, std::move(why)); };
    if (!leads_there(machine_.get(), root_, *edits.front())) return stay(changed(path));
    std::vector<FileMutation> mutations;
    for (const OperationRecord* it : edits) mutations.push_back(mutation_of(review_, *it));
    const FileState& first = mutations.front().before;
    if (is_lost(first)) return stay(fill_in("What file '{}' held wasn't kept", path));
    FileState present;
    try {
      present = look(machine_.get(), place);
    } catch (const Failure& failure) {
      throw Failure(fill_in("Failed to read file '{}': {}", place.string(), failure.what()));
    }
    // One that somebody has deleted since comes back as it was: nothing is lost by that.
    const auto wanted = present.exists ? without(present, mutations) : std::optional(first);
    if (!wanted) return stay(changed(path));
    for (const FileMutation& it : mutations) refused_.emplace(place, it.after);
    refused_.emplace(place, present);
    files_.push_back({path, place, present, *wanted});
    if (const auto& turn = edits.front()->turn_id) first_turns_[*turn].push_back(place);
  }

  Rejected apply(const std::string& session_id) {
    if (!files_.empty()) take_back(session_id);
    Rejected rejected;
    if (!files_.empty()) rejected.undo_id = undo_id_;
    for (const File& it : files_) rejected.files.push_back(it.path);
    std::ranges::sort(rejected.files);
    for (const auto& [place, why] : left_) rejected.left.push_back(why);
    return rejected;
  }

  bool stays(const fs::path& place) const { return left_.contains(place); }

 private:
  struct File {
    std::string path;  // as it is on record
    fs::path place;
    FileState present;
    FileState wanted;
  };

  void take_back(const std::string& session_id) {
    // What the session has made may stand where something else was.
    std::ranges::stable_partition(files_, [](const File& it) { return !it.wanted.exists; });
    std::vector<fs::path> folders;
    std::set<fs::path> places;
    for (const File& it : files_) {
      folders.push_back(it.place.parent_path());
      places.insert(it.place);
    }
    const auto trees = lock_to_save(machine_ ? std::vector<fs::path>() : folders);
    shield_.emplace();
    UndoScope scope{session_id, root_, {}, undo_id_};
    if (machine_) scope.connection_id = review_.index().connection_id;
    const auto kept = review_.undos().begin(std::move(scope));
    for (File& it : files_) it.present = kept->keep(it.place, it.present, digest_of(it.wanted));
    keep_records(review_, session_id, places, review_.undos().directory_of(session_id, undo_id_));
    kept->save();
    std::vector<File> back;
    for (File& it : files_) {
      try {
        if (!put(it)) throw Failure(changed(it.path));
        back.push_back(std::move(it));
      } catch (const Failure& failure) {
        refused_.erase(it.place);
        left_.emplace(it.place, failure.what());
      }
    }
    files_ = std::move(back);
    if (files_.empty()) return kept->forget();
    if (machine_) return;
    std::map<fs::path, std::string> staged;
    try {
      for (const auto& [turn, places] : first_turns_) {
        const auto then = review_.staged_before(session_id, turn);
        for (const fs::path& it : places) {
          if (const auto known = then.find(it); known != then.end()) staged.insert(*known);
        }
      }
    } catch (const std::exception& failure) {
      log_warning("changes", "What was staged before isn't known: " + std::string(failure.what()));
    }
    unstage(refused_, staged);
  }

  bool put(const File& file) const {
    const auto& [path, place, present, wanted] = file;
    if (is_same(wanted, present) && wanted.mode == present.mode) return true;
    try {
      return brask::put(machine_.get(), root_, place, wanted, present);
    } catch (const std::system_error& error) {
      throw Failure(fill_in(
          wanted.exists ? "Failed to write file '{}': {}" : "Failed to remove file '{}': {}",
          place.string(), os_error(error.code())));
    }
  }

  const OpenReview& review_;
  const std::unique_ptr<const RemoteHost> machine_;
  const std::string root_;
  const std::uint64_t begun_at_ms_ = now_ms();
  const std::string undo_id_ = new_undo_id();
  // What has gone back is noted, whoever stops waiting: this lasts until the review is saved.
  std::optional<CancelShield> shield_;
  std::vector<File> files_;
  std::map<fs::path, std::string> left_;                      // why these stay
  std::multimap<fs::path, FileState> refused_;                // what they held since the edits
  std::map<std::string, std::vector<fs::path>> first_turns_;  // that have edited these files
};

// Null when there is no such session.
SessionEdits* find_session(OpenReview& review, const std::string& session_id) {
  // Records that nobody changes stay known to those who come next.
  if (!review.index().sessions.contains(session_id)) return nullptr;
  return &review.edit(session_id);
}

void accept(OpenReview& review, const OperationRecord& operation) {
  review.set_baseline(operation.file_path, operation.after);
}

void forget(OpenReview& review, SessionEdits& session, const auto& is_decided) {
  for (const OperationRecord& it : session.operations) {
    if (is_decided(it)) review.keep_baseline(it.file_path);
  }
  std::erase_if(session.operations, is_decided);
  session.updated_at_ms = now_ms();
}

// The steps of the session say what they would without the edits of a file that were taken back. So
// who goes back later knows what he finds. `digests` tells of each state of the file since the
// first of them what became of it: the file may have held the same before.
void rewrite_steps(TurnSteps& noted, const OpenReview& review, const OperationRecord& first,
                   const std::map<std::string, std::string>& digests, std::uint64_t begun_at_ms) {
  const auto rewrite = [&](std::string& digest) {
    const auto found = digests.find(digest);
    if (found != digests.end()) digest = found->second;
  };
  std::optional<TurnStep> last;
  for (TurnStep& it : noted.steps) {
    if (!it.file_path || !review.is_same_file(*it.file_path, first.file_path)) continue;
    if (it.ended_at_ms >= first.time_ms()) {
      rewrite(it.before);
      rewrite(it.after);
    }
    last = it;
  }
  // Another chat may be at work, and has done nothing to the file just now.
  if (last) {
    last->begun_at_ms = begun_at_ms;
    last->ended_at_ms = last->found_at_ms = now_ms();
    last->before = last->after;
    noted.add(*std::move(last));
  }
}

void note_taken_back(const OpenReview& review, const SessionEdits& session,
                     std::uint64_t begun_at_ms, const auto& is_rejected) {
  struct File {
    const OperationRecord* first = nullptr;
    std::map<std::string, std::string> digests = {};
  };
  std::map<std::string, File> files;
  for (const OperationRecord& it : session.operations) {
    if (!is_rejected(it)) continue;
    auto& [first, known] = files[it.file_path];
    if (!first) first = &it;
    const FileMutation edit = mutation_of(review, it);
    const std::string before = digest_of(edit.before);
    const auto earlier = known.find(before);
    known[digest_of(edit.after)] = earlier == known.end() ? before : earlier->second;
  }
  if (files.empty()) return;
  auto noted = TurnSteps::read(review.directory(), session.session_id);
  for (const auto& [path, file] : files) {
    rewrite_steps(noted, review, *file.first, file.digests, begun_at_ms);
  }
  noted.save(review.directory());
}

// Takes back those edits of a session, and forgets them, but for files that stay.
Rejected reject(OpenReview& review, SessionEdits& session, const auto& is_rejected) {
  const auto place_of = [&](const OperationRecord& it) {
    return review.place_of(it.file_path).lexically_normal();
  };
  // A file may stand there by two paths.
  std::map<fs::path, std::vector<const OperationRecord*>> edits;
  for (const OperationRecord& it : session.operations) {
    if (is_rejected(it)) edits[place_of(it)].push_back(&it);
  }
  TakingBack taking_back(review);
  for (const auto& [place, all] : edits) taking_back.add(place, all);
  Rejected rejected = taking_back.apply(session.session_id);
  const auto is_back = [&](const OperationRecord& it) {
    return is_rejected(it) && !taking_back.stays(place_of(it));
  };
  note_taken_back(review, session, taking_back.begun_at_ms(), is_back);
  forget(review, session, is_back);
  review.save();
  return rejected;
}

struct Found {
  SessionEdits& session;
  OperationRecord operation;
};
Found find_operation(OpenReview& review, const std::string& session_id,
                     const std::string& operation_id) {
  if (SessionEdits* const session = find_session(review, session_id)) {
    const auto found =
        std::ranges::find(session->operations, operation_id, &OperationRecord::operation_id);
    if (found != session->operations.end()) return {*session, *found};
  }
  throw Failure("Operation not found: " + operation_id);
}

}  // namespace

void accept_session(OpenReview& review, const std::string& session_id) {
  if (SessionEdits* const session = find_session(review, session_id)) {
    for (const OperationRecord& operation : session->operations) accept(review, operation);
    forget(review, *session, [](const auto&) { return true; });
  }
  review.save_and_clean();
}

void accept_file(OpenReview& review, const std::string& session_id, const std::string& named) {
  const std::string file_path = review.recorded_path(named);
  if (SessionEdits* const session = find_session(review, session_id)) {
    const auto is_on_file = [&](const auto& it) {
      return review.is_same_file(it.file_path, file_path);
    };
    for (const OperationRecord& operation : session->operations) {
      if (is_on_file(operation)) accept(review, operation);
    }
    forget(review, *session, is_on_file);
  }
  review.save_and_clean();
}

std::string accept_operation(OpenReview& review, const std::string& session_id,
                             const std::string& operation_id) {
  const auto [session, operation] = find_operation(review, session_id, operation_id);
  accept(review, operation);
  auto& all = session.operations;
  const auto end = std::ranges::find(all, operation_id, &OperationRecord::operation_id) + 1;
  const auto is_on_file = [&](const auto& it) {
    return review.is_same_file(it.file_path, operation.file_path);
  };
  all.erase(std::remove_if(all.begin(), end, is_on_file), end);
  session.updated_at_ms = now_ms();
  review.save_and_clean();
  return operation.file_path;
}

Rejected reject_session(OpenReview& review, const std::string& session_id, bool forget_session) {
  review.require_workspace();
  Rejected rejected;
  if (SessionEdits* const session = find_session(review, session_id)) {
    rejected = reject(review, *session, [](const auto&) { return true; });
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
  const auto [session, operation] = find_operation(review, session_id, operation_id);
  const std::vector<FileMutation> refused = {mutation_of(review, operation)};
  // Later edits of the session stay, as if this one had never been.
  std::vector<std::pair<OperationRecord*, FileMutation>> later;
  bool is_later = false;
  for (OperationRecord& it : session.operations) {
    if (it.operation_id == operation_id) {
      is_later = true;
    } else if (is_later && review.is_same_file(it.file_path, operation.file_path)) {
      FileMutation edit = mutation_of(review, it);
      const auto before = without(edit.before, refused), after = without(edit.after, refused);
      if (!before || !after) {
        throw Failure(fill_in("Later edits of file '{}' go on from this one. Reject them first",
                              operation.file_path));
      }
      later.emplace_back(&it, FileMutation{it.file_path, *before, *after});
    }
  }
  TakingBack taking_back(review);
  taking_back.add(review.place_of(operation.file_path).lexically_normal(), {&operation});
  Rejected rejected = taking_back.apply(session_id);
  if (!rejected.left.empty()) throw Failure(rejected.left.front());

  std::map<std::string, std::string> digests = {
      {digest_of(refused[0].after), digest_of(refused[0].before)}};
  for (auto& [record, edit] : later) {
    const FileMutation old = mutation_of(review, *record);
    digests[digest_of(old.before)] = digest_of(edit.before);
    digests[digest_of(old.after)] = digest_of(edit.after);
    record->before = review.keep(edit.before, operation.before);
    record->after = review.keep(edit.after, record->before);
    count_lines(*record, review.text(record->before), review.text(record->after));
  }
  auto noted = TurnSteps::read(review.directory(), session_id);
  rewrite_steps(noted, review, operation, digests, taking_back.begun_at_ms());
  noted.save(review.directory());
  forget(review, session, [&](const auto& it) { return it.operation_id == operation_id; });
  review.save_and_clean();
  return rejected;
}

Undos::BroughtBack undo(OpenReview& review, const std::string& session_id,
                        const std::string& undo_id, const EventBus& events) {
  review.require_workspace();
  const Undos& undos = review.undos();
  auto done = undos.bring_back(session_id, undo_id);
  const CancelShield shield;
  try {
    const auto edits =
        exchange_records(review, session_id, done.back, undos.directory_of(session_id, undo_id),
                         undos.directory_of(session_id, done.undo_id));
    for (const OperationRecord& it : edits) events.emit("snapshot://recorded", summary_of(it));
  } catch (const std::exception& failure) {
    log_warning("changes",
                "What was rejected counts as the user's: " + std::string(failure.what()));
  }
  return done;
}

void forget_undone(OpenReview& review, const std::string& session_id, const IsGone& is_gone,
                   std::optional<std::uint64_t> files_since, const std::set<fs::path>& back) {
  if (files_since) {
    auto noted = TurnSteps::read(review.directory(), session_id);
    const auto is_undone = [&](const TurnStep& it) {
      return it.begun_at_ms >= *files_since && is_gone(it.turn_id, it.turn_index);
    };
    if (std::erase_if(noted.steps, is_undone) > 0) noted.save(review.directory());
  }
  SessionEdits* const session = find_session(review, session_id);
  if (!session) return;
  std::map<std::string, std::vector<FileMutation>> gone;  // by path
  for (const OperationRecord& it : session->operations) {
    if (is_gone(it.turn_id, it.turn_index)) gone[it.file_path].push_back(mutation_of(review, it));
  }
  std::erase_if(gone, [&](const auto& it) {
    const fs::path place = review.resolve(it.first);
    std::error_code error;
    if (back.contains(fs::weakly_canonical(place, error))) return false;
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
