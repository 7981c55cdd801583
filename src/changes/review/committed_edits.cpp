#include "changes/review/committed_edits.h"

#include <algorithm>
#include <map>
#include <string>

#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/file_state.h"
#include "changes/review/review_decisions.h"
#include "changes/review/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A working tree, and where it has stood by git's log of that.
class Tree {
 public:
  explicit Tree(const fs::path& top) : top_(top) {
    const auto git = top.empty() ? std::nullopt : git_directories(top);
    const std::string log = git ? read_file(git->own / "logs/HEAD").value_or("") : "";
    // "{old} {new} Jo <jo@example.com> 1700000000 +0100\tcommit: Message"
    for (std::string_view line : split_lines(log)) {
      std::string_view step = take_until('\t', line);
      const std::string_view old = take_until(' ', step);
      if (steps_.empty()) steps_.emplace_back(0, old);
      step = step.substr(0, step.rfind(' '));
      const auto time = parse_number<std::uint64_t>(step.substr(step.rfind(' ') + 1));
      steps_.emplace_back(time.value_or(0), take_until(' ', step));
    }
  }

  // Whether the current commit has another text of a file than the one at that time.
  bool has_changed(const fs::path& place, std::uint64_t since_ms) {
    if (steps_.empty()) return false;
    // A step in the same second may have come after an edit.
    const auto is_later = [&](const auto& it) { return it.first >= since_ms / 1000; };
    const std::string& then =
        std::prev(std::find_if(steps_.begin() + 1, steps_.end(), is_later))->second;
    const std::string& now = steps_.back().second;
    if (then == now) return false;
    const auto [known, is_new] = changed_.try_emplace(then);
    if (is_new) known->second = files_of(between(then, now));
    return known->second.contains(place);
  }

  // What the commit has of a file; nothing where that is as it stands there.
  std::optional<FileState> other_text(const fs::path& place) {
    if (!differ_) differ_ = files_of(differences({"diff", "HEAD"}));
    if (!differ_->contains(place)) return std::nullopt;
    const Output text =
        run_git(top_, {"cat-file", "blob", "HEAD:" + place.lexically_relative(top_).native()});
    return FileState{.exists = text.status.success(), .content = text.text};
  }

 private:
  std::string differences(std::vector<std::string> arguments) const {
    arguments.insert(arguments.end(), {"--raw", "-z", "--no-abbrev", "--no-renames", "--"});
    return git_bytes(top_, std::move(arguments));
  }

  // Windows ask often, and two commits always differ in the same.
  std::string between(const std::string& then, const std::string& now) const {
    static auto& known = *new ReadOnce<std::string, std::string>(50);
    return known.get(top_ / then, now, [&] {
      const bool is_first = then.find_first_not_of('0') == then.npos;
      return differences({"diff-tree", "-r", is_first ? empty_tree(top_) : then, now});
    });
  }

  std::set<fs::path> files_of(const std::string& output) const {
    std::set<fs::path> files;
    for (const RawChange& it : raw_changes(output)) {
      // One that git is to forget isn't committed as it is.
      if (it.mode != it.kNone || !is_there_itself(top_, std::string(it.path))) {
        files.insert(top_ / it.path);
      }
    }
    return files;
  }

  const fs::path top_;
  std::vector<std::pair<std::uint64_t, std::string>> steps_;  // when, and to which commit
  std::map<std::string, std::set<fs::path>> changed_;         // since these commits
  std::optional<std::set<fs::path>> differ_;                  // from the current one
};

// Leaves those of a file's edits that the commit has as a whole: what the user has left out is
// still to be looked at. Where two have changed the same lines the later one tells.
void keep_committed(const OpenReview& review, std::vector<const OperationRecord*>& edits,
                    const FileState& text) {
  bool is_committed = false;
  for (std::size_t at = edits.size(); at-- > 0;) {
    const FileMutation edit = review.mutation(*edits[at]),
                       again{edit.path, edit.after, edit.before};
    if (const auto is_in = has_any(text, {&edit, 1})) {
      is_committed = *is_in && has_any(text, {&again, 1}) != true;
    }
    if (!is_committed) edits.erase(edits.begin() + static_cast<std::ptrdiff_t>(at));
  }
}

}  // namespace

EditsOfSessions accept_committed(OpenReview& review, const EventBus& events, std::uint64_t since) {
  EditsOfSessions accepted;
  if (review.index().connection_id) return accepted;
  attempt("changes", "What was committed stays up for review", [&] {
    std::vector<Json> told;
    std::map<fs::path, Tree> trees;
    for (const auto& [session, its] : review.index().sessions) {
      const auto files_of = review.files_of_edits(session);
      std::map<std::size_t, std::vector<const OperationRecord*>> files;
      for (const OperationRecord& it : its.operations)
        files[files_of.at(it.operation_id)].push_back(&it);
      for (auto& [file, edits] : files) {
        const fs::path place = review.place_of(edits.back()->file_path);  // it may have moved there
        const fs::path top = top_of(place);
        Tree& tree = trees.try_emplace(top, top).first->second;
        std::erase_if(edits, [&](const OperationRecord* it) {
          return !tree.has_changed(place, std::min(it->time_ms(), since));
        });
        if (edits.empty()) continue;
        if (const auto text = tree.other_text(place)) keep_committed(review, edits, *text);
        for (const OperationRecord* it : edits) {
          accepted[session].insert(it->operation_id);
          told.push_back({{"session_id", session},
                          {"operation_id", it->operation_id},
                          {"file_path", it->file_path}});
        }
      }
    }
    if (!accepted.empty()) accept_edits(review, accepted);
    for (Json& it : told) events.emit("operation_accepted", std::move(it));
  });
  return accepted;
}

void accept_committed(ReviewStore& reviews, const std::vector<fs::path>& files,
                      const EventBus& events) {
  attempt("changes", "What was committed stays up for review", [&] {
    for (const auto& [records, scope] : reviews.scopes_around({files.begin(), files.end()})) {
      OpenReview review = reviews.open(scope);
      accept_committed(review, events);
    }
  });
}

}  // namespace brask
