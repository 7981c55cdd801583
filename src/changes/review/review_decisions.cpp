#include "changes/review/review_decisions.h"

#include <unistd.h>

#include <algorithm>
#include <deque>
#include <filesystem>
#include <map>
#include <set>
#include <system_error>
#include <vector>

#include "agent/workspace/staged_write.h"
#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/time/wall_clock.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/change_recorder.h"
#include "changes/review/turn_steps.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::uint64_t now_ms() { return static_cast<std::uint64_t>(unix_milliseconds()); }

// Files that a decision takes away before it writes any.
using Places = std::set<fs::path>;

// A file on its way back to what it was before an edit.
class Restoration {
 public:
  // Nothing is changed yet. Throws Failure when that would lose anything.
  Restoration(const OpenReview& review, const SessionEdits& session, const OperationRecord& edit,
              const Places& going = {})
      : file_path_(edit.file_path),
        machine_(review.machine()),
        place_(review.place_of(file_path_)),
        root_(review.index().workspace_path),
        wanted_(review.content(edit.before)),
        link_(edit.before.link) {
    if (edit.before.existed && !wanted_ && !link_) {
      throw Failure(fill_in("What file '{}' held wasn't kept", file_path_));
    }
    if (was_changed_between(review, session, edit)) throw changed();
    try {
      if (!makes_room(going)) present_ = read();
    } catch (const Failure& failure) {
      throw Failure(fill_in("Failed to read file '{}': {}", place_.string(), failure.what()));
    }
    if (present_ && present_ != wanted_ && !is_sessions(review, session, *present_)) {
      throw changed();
    }
    if (!review.was_executable(edit.before)) return;
    // Whoever else takes that right away means it.
    const OperationRecord* last = &edit;
    for (const OperationRecord& it : session.operations) {
      if (review.is_same_file(it.file_path, file_path_)) last = &it;
    }
    executable_ = !present_ || !review.was_executable(last->after);
  }

  bool removes() const { return !wanted_ && !link_; }

  void apply() const {
    try {
      if (link_ && !machine_) return make_link();
      if (present_ != wanted_) put_back();
      if (!executable_ || machine_) return;
      // Whoever may read it may run it.
      const auto readers = fs::status(place_).permissions() & fs::perms(0444);
      fs::permissions(place_, fs::perms(static_cast<unsigned>(readers) >> 2),
                      fs::perm_options::add);
    } catch (const std::system_error& error) {
      throw Failure(
          fill_in(removes() ? "Failed to remove file '{}': {}" : "Failed to write file '{}': {}",
                  place_.string(), os_error(error.code())));
    }
  }

 private:
  std::optional<std::string> read() const {
    if (!machine_) return read_regular_file(place_);
    if (!machine_->look_at(place_)) return std::nullopt;
    return machine_->read(place_);
  }

  // Whether a folder stands in the place of the file, or a file in that of its folder, and goes.
  bool makes_room(const Places& going) const {
    if (machine_ || going.empty()) return false;
    for (fs::path folder = place_.parent_path(); folder != folder.parent_path();
         folder = folder.parent_path()) {
      if (going.contains(folder)) return true;
    }
    if (!is_folder(place_)) return false;
    for (const auto& entry : fs::recursive_directory_iterator(place_)) {
      if (!is_folder(entry.path()) && !going.contains(entry.path())) return false;
    }
    return true;
  }

  void put_back() const {
    // Writing compares by itself.
    if (!wanted_ && read() != present_) throw changed();
    if (machine_) return put_back_there();
    if (!wanted_) {
      staged_write::remove(place_);
      return remove_empty_folders();
    }
    if (!present_) make_room();
    if (!staged_write::replace(place_, *wanted_, present_)) throw changed();
  }

  void put_back_there() const {
    if (!wanted_) return machine_->remove_file(place_);
    try {
      machine_->write(place_, *wanted_, present_ ? sha256_hex(*present_) : "");
    } catch (const FileConflict&) {
      throw changed();
    }
  }

  void make_link() const {
    std::error_code none;
    if (fs::read_symlink(place_, none) == *link_) return;
    if (present_) {
      if (read() != present_) throw changed();
      staged_write::remove(place_);
    }
    make_room();
    fs::create_directories(place_.parent_path());
    fs::create_symlink(*link_, place_);
  }

  // Only what holds no file goes.
  void make_room() const {
    if (!is_folder(place_)) return;
    std::vector<fs::path> folders = {place_};
    for (const auto& entry : fs::recursive_directory_iterator(place_)) {
      folders.push_back(entry.path());
    }
    for (auto it = folders.rbegin(); it != folders.rend(); ++it) {
      if (::rmdir(it->c_str()) != 0) throw changed();
    }
  }

  // As in git, a folder is there as long as it has files.
  void remove_empty_folders() const {
    if (!root_.is_absolute()) return;
    for (fs::path folder = place_.parent_path(); folder != root_ && is_within(folder, root_);
         folder = folder.parent_path()) {
      if (::rmdir(folder.c_str()) != 0) return;
    }
  }

  Failure changed() const {
    return Failure(fill_in("File '{}' changed since its recorded snapshot", file_path_));
  }

  // Whether the session has gone on, since that edit, from something that none of its edits has
  // made. It's somebody else's then, and would go with the edits.
  bool was_changed_between(const OpenReview& review, const SessionEdits& session,
                           const OperationRecord& edit) const {
    const RecordedState* last = nullptr;
    for (const OperationRecord& it : session.operations) {
      if (!review.is_same_file(it.file_path, file_path_)) continue;
      if (last && it.before != *last) {
        const auto content = review.content(it.before);
        if (content && content != wanted_ && !is_sessions(review, session, *content)) return true;
      }
      if (last || it.operation_id == edit.operation_id) last = &it.after;
    }
    return false;
  }

  // Whether an edit of the session has left the file so.
  bool is_sessions(const OpenReview& review, const SessionEdits& session,
                   const std::string& content) const {
    return std::ranges::any_of(session.operations, [&](const OperationRecord& it) {
      return review.is_same_file(it.file_path, file_path_) && review.content(it.after) == content;
    });
  }

  const std::string file_path_;
  const std::unique_ptr<const RemoteHost> machine_;
  const fs::path place_;
  const fs::path root_;
  const std::optional<std::string> wanted_;
  const std::optional<std::string> link_;
  bool executable_ = false;  // whether it's to get the right to be run
  std::optional<std::string> present_;
};

// Null when there is no such session.
SessionEdits* find_session(OpenReview& review, const std::string& session_id) {
  // Records that nobody changes stay known to those who come next.
  if (!review.index().sessions.contains(session_id)) return nullptr;
  return &review.edit().sessions.at(session_id);
}

void accept(OpenReview& review, const OperationRecord& operation) {
  const BaselineRecord* const known = review.baseline_of(operation.file_path);
  const std::string path = known ? known->file_path : operation.file_path;
  review.edit().baselines.insert_or_assign(path, BaselineRecord{path, operation.after, now_ms()});
}

void forget(SessionEdits& session, const auto& is_decided) {
  std::erase_if(session.operations, is_decided);
  session.updated_at_ms = now_ms();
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
    forget(*session, [](const auto&) { return true; });
  }
  review.save_and_clean();
}

void accept_file(OpenReview& review, const std::string& session_id, const std::string& file_path) {
  if (SessionEdits* const session = find_session(review, session_id)) {
    const auto is_on_file = [&](const auto& it) {
      return review.is_same_file(it.file_path, file_path);
    };
    for (const OperationRecord& operation : session->operations) {
      if (is_on_file(operation)) accept(review, operation);
    }
    forget(*session, is_on_file);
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

std::vector<std::string> reject_session(OpenReview& review, const std::string& session_id,
                                        bool forget_session) {
  std::vector<std::string> restored;
  if (SessionEdits* const session = find_session(review, session_id)) {
    // A file may stand there by two paths.
    std::map<fs::path, const OperationRecord*> first;
    for (const OperationRecord& it : session->operations) {
      first.try_emplace(review.place_of(it.file_path), &it);
    }
    Places going;
    for (const auto& [place, operation] : first) {
      if (!operation->before.existed) going.insert(place);
    }
    std::deque<Restoration> restorations;
    for (const auto& [place, operation] : first) {
      restorations.emplace_back(review, *session, *operation, going);
      restored.push_back(operation->file_path);
    }
    std::ranges::sort(restored);
    // What the session has made may stand where something else was.
    for (const bool removing : {true, false}) {
      for (const Restoration& it : restorations) {
        if (it.removes() == removing) it.apply();
      }
    }
    forget(*session, [](const auto&) { return true; });
  }
  if (forget_session) review.edit().sessions.erase(session_id);
  review.save_and_clean();
  return restored;
}

std::vector<std::string> reject_file(OpenReview& review, const std::string& session_id,
                                     const std::string& file_path) {
  std::vector<std::string> restored;
  if (SessionEdits* const session = find_session(review, session_id)) {
    const auto is_on_file = [&](const auto& it) {
      return review.is_same_file(it.file_path, file_path);
    };
    const auto first = std::ranges::find_if(session->operations, is_on_file);
    if (first != session->operations.end()) {
      Restoration(review, *session, *first).apply();
      restored.push_back(file_path);
    }
    forget(*session, is_on_file);
  }
  review.save_and_clean();
  return restored;
}

std::string reject_operation(OpenReview& review, const std::string& session_id,
                             const std::string& operation_id) {
  const auto [session, operation] = find_operation(review, session_id, operation_id);
  Restoration(review, session, operation).apply();
  const auto is_rejected = [&](const auto& it) { return it.operation_id == operation_id; };
  auto& all = session.operations;
  const auto next = std::find_if(std::ranges::find_if(all, is_rejected), all.end(), [&](auto& it) {
    return review.is_same_file(it.file_path, operation.file_path) && !is_rejected(it);
  });
  // Or it would bring back what it has begun with, when it is rejected as well.
  if (next != all.end()) {
    next->before = operation.before;
    count_lines(*next, review.text(next->before), review.text(next->after));
  }
  forget(session, is_rejected);
  review.save_and_clean();
  return operation.file_path;
}

void forget_undone(OpenReview& review, const std::string& session_id, const IsGone& is_gone,
                   std::optional<std::uint64_t> files_since) {
  if (files_since) {
    auto noted = TurnSteps::read(review.directory(), session_id);
    const auto is_undone = [&](const TurnStep& it) {
      return it.begun_at_ms >= *files_since && is_gone(it.turn_id, it.turn_index);
    };
    if (std::erase_if(noted.steps, is_undone) > 0) noted.save(review.directory());
  }
  SessionEdits* const session = find_session(review, session_id);
  if (!session) return;
  std::map<std::string, bool> is_undone;  // by path: what the first edit says
  const auto is_over = [&](const OperationRecord& it) {
    if (!is_gone(it.turn_id, it.turn_index)) return false;
    const auto [known, is_first] = is_undone.try_emplace(it.file_path);
    if (is_first) {
      const bool is_kept = it.before.blob_id || !it.before.existed;
      known->second =
          is_kept && read_file(review.resolve(it.file_path)) == review.content(it.before);
    }
    return known->second;
  };
  forget(*session, is_over);
  review.save_and_clean();
}

}  // namespace brask
