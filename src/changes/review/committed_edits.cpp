#include "changes/review/committed_edits.h"

#include <algorithm>
#include <set>
#include <string>

#include "agent/permission/losses.h"
#include "base/files/read_once.h"
#include "base/git/history_log.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/running_hook.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/change_recorder.h"
#include "changes/review/kept_elsewhere.h"
#include "changes/undo/file_state.h"
#include "changes/undo/staged.h"

namespace brask {

namespace fs = std::filesystem;

// A working tree, and what its current commit has.
class CommittedEdits::Tree {
 public:
  explicit Tree(const fs::path& top) : top_(top), history_(top) {}

  // Whether the current commit has another text of a file than the one at that time. No, as long as
  // git wasn't asked; so with the next.
  bool has_changed(const fs::path& place, std::uint64_t since_ms) {
    if (history_.is_empty()) return false;
    since_ms_ = std::min(since_ms_, since_ms);
    const std::string then(history_.commit_at(since_ms / 1000));
    if (then == now()) return false;
    const auto [known, is_new] = changed_.try_emplace(then);
    has_questions_ |= is_new;
    return known->second.contains(place);
  }

  // What the commit has of a file; nothing where that is as it stands there, and nothing of it is
  // parked.
  std::optional<FileState> other_text(const fs::path& place) {
    const auto [known, is_new] = texts_.try_emplace(place);
    has_questions_ |= is_new;
    return known->second;
  }

  bool has_questions() const { return has_questions_; }
  void ask_git() {
    if (!std::exchange(has_questions_, false)) return;
    for (auto& [then, files] : changed_) files = files_of(between(then));
    // Windows ask often, and this looks at all files of the tree.
    if (!texts_.empty() && !differ_) {
      is_hook_running_ = running_hook(top_).has_value();  // before it can end
      differ_ = files_of(differences({"diff", "--no-renames", now()}));
      differ_->merge(parked_since(top_, since_ms_));
    }
    for (auto& [place, text] : texts_) {
      const auto moved = moved_.find(place);
      const bool may_differ = is_hook_running_ || moved != moved_.end() || differ_->contains(place);
      if (text || !may_differ) continue;
      const std::string path =
          (moved == moved_.end() ? place : moved->second).lexically_relative(top_);
      const Output output = run_git(top_, {"cat-file", "blob", now() + ":" + path});
      text = FileState{.exists = output.status.success(), .content = output.text};
    }
  }

 private:
  std::string now() const { return std::string(history_.last_commit()); }

  std::string differences(std::vector<std::string> arguments) const {
    arguments.insert(arguments.end(), {"--raw", "-z", "--no-abbrev", "--"});
    return git_bytes(top_, std::move(arguments));
  }

  // Windows ask often, and two commits always differ in the same.
  std::string between(const std::string& then) const {
    static auto& known = *new ReadOnce<std::string, std::string>(50);
    return known.get(top_ / then, now(), [&] {
      return differences(
          {"diff-tree", "-r", "--find-renames", then.empty() ? empty_tree(top_) : then, now()});
    });
  }

  std::set<fs::path> files_of(const std::string& output) {
    std::set<fs::path> files;
    for (const RawChange& it : raw_changes(output)) {
      // Who moves a file may have committed nothing else of it.
      if (it.how.starts_with('R')) {
        files.insert(top_ / it.moved_from);
        moved_[top_ / it.moved_from] = top_ / it.path;
      }
      // One that git is to forget isn't committed as it is.
      if (it.mode != it.kNone || !is_there_itself(top_, std::string(it.path))) {
        files.insert(top_ / it.path);
      }
    }
    return files;
  }

  const fs::path top_;
  const HistoryLog history_;
  std::map<std::string, std::set<fs::path>> changed_;   // since these commits
  std::uint64_t since_ms_ = UINT64_MAX;                 // the earliest time that was asked about
  std::optional<std::set<fs::path>> differ_;            // from the current one
  bool is_hook_running_ = false;                        // so others may differ in a moment
  std::map<fs::path, fs::path> moved_;                  // where it has files of an earlier one
  std::map<fs::path, std::optional<FileState>> texts_;  // which it has, where they differ
  bool has_questions_ = false;
};

namespace {

// What files held before edits, with that of them which is committed.
using Begun = std::map<const OperationRecord*, FileState>;

// Leaves those of a file's edits that the commit has as a whole: what the user has left out is
// still to be looked at. Where two have changed the same lines the later one tells.
void keep_committed(const OpenReview& review, std::vector<const OperationRecord*>& edits,
                    const FileState& text, Begun& begun) {
  bool is_committed = false;
  for (std::size_t at = edits.size(); at-- > 0;) {
    const FileMutation edit = review.mutation(*edits[at]),
                       again{edit.path, edit.after, edit.before};
    if (const auto rest = without(text, {&edit, 1})) {
      const bool is_in = !has_same_content(*rest, text);
      is_committed = is_in && has_any(text, {&again, 1}) != true;
      const FileMutation hunks{edit.path, text, *rest};
      const auto with_hunks = is_in ? without(edit.before, {&hunks, 1}) : std::nullopt;
      if (with_hunks && !is_committed) begun.emplace(edits[at], *with_hunks);
    }
    if (!is_committed) edits.erase(edits.begin() + static_cast<std::ptrdiff_t>(at));
  }
}

}  // namespace

bool CommittedEdits::accept_in(OpenReview& review) {
  if (review.index().connection_id || has_failed_) return true;
  bool is_done = true;
  attempt("changes", "What was committed stays up for review", [&] {
    EditsOfSessions committed;
    std::map<std::string, Begun> begun;  // by sessions
    std::vector<Json> told;
    for (const auto& [session, its] : review.index().sessions) {
      const auto files_of = review.files_of_edits(session);
      std::map<std::size_t, std::vector<const OperationRecord*>> files;
      for (const OperationRecord& it : its.operations)
        files[files_of.at(it.operation_id)].push_back(&it);
      for (auto& [file, edits] : files) {
        const fs::path place = review.place_of(edits.back()->file_path);  // it may have moved there
        const fs::path top = top_of(place);
        auto& tree = trees_[top];
        if (!tree) tree = std::make_shared<Tree>(top);
        std::erase_if(edits, [&](const OperationRecord* it) {
          return !tree->has_changed(place, std::min(it->time_ms(), since_));
        });
        if (edits.empty()) continue;
        if (const auto text = tree->other_text(place))
          keep_committed(review, edits, *text, begun[session]);
        for (const OperationRecord* it : edits) {
          committed[session].insert(it->operation_id);
          told.push_back({{"session_id", session},
                          {"operation_id", it->operation_id},
                          {"file_path", it->file_path}});
        }
      }
    }
    is_done =
        std::ranges::none_of(trees_, [](const auto& it) { return it.second->has_questions(); });
    if (!is_done) return;
    for (const auto& [session, edits] : begun) {
      for (const auto& [edit, before] : edits) {
        auto& operations = review.edit(session).operations;
        OperationRecord& it = operations[edit - operations.data()];
        it.before = review.keep(before);
        count_lines(it, before, review.state(it.after));
      }
    }
    if (committed.empty()) return review.save();
    accept_edits(review, committed);
    accepted_ = std::move(committed);
    for (Json& it : told) events_.emit("operation_accepted", std::move(it));
  });
  return is_done;
}

void CommittedEdits::ask_git() {
  has_failed_ = !attempt("changes", "What was committed stays up for review", [&] {
    for (const auto& [top, tree] : trees_) tree->ask_git();
  });
}

void accept_committed(ReviewStore& reviews, const std::vector<fs::path>& files,
                      const EventBus& events) {
  attempt("changes", "What was committed stays up for review", [&] {
    for (const auto& [records, scope] : reviews.scopes_around({files.begin(), files.end()})) {
      CommittedEdits(events).accept([&] { return reviews.open(scope); }, [](const auto&) {});
    }
  });
}

std::string said_of_edits_beside(ReviewStore& reviews, const SessionScope& place,
                                 const std::string& session, const EventBus& events) {
  std::map<fs::path, std::set<std::string>> editors;
  attempt("changes", "Nobody says whose edits a commit takes along", [&] {
    const ReviewScope scope = reviews.scope_of(place);
    CommittedEdits(events).accept([&] { return reviews.open(scope); },
                                  [&](const OpenReview& review) {
                                    for (const auto& [id, its] : review.index().sessions) {
                                      for (const auto& it : its.operations)
                                        editors[review.place_of(it.file_path)].insert(id);
                                    }
                                  });
  });
  Losses shared;
  for (const auto& [file, sessions] : editors) {
    if (sessions.size() > 1 && sessions.contains(session)) shared[file];
  }
  if (shared.empty()) return "";
  return fill_in("other chats have edits in {} that you haven't decided on",
                 named_briefly(shared, place.workspace_path.value_or("")));
}

}  // namespace brask
