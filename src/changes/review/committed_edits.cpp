#include "changes/review/committed_edits.h"

#include <algorithm>
#include <map>
#include <string>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/review/file_state.h"
#include "changes/review/review_decisions.h"
#include "changes/review/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Where a working tree has stood, by git's log of that.
class FormerHeads {
 public:
  explicit FormerHeads(const fs::path& top) : top_(top) {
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
    if (then.find_first_not_of('0') == then.npos) return true;  // there was none
    const auto [known, is_new] = changed_.try_emplace(then);
    if (is_new) {
      const std::string names =
          git_bytes(top_, {"diff-tree", "-r", "--name-only", "--no-renames", "-z", then, now});
      for (const std::string_view it : split_records(names)) known->second.insert(top_ / it);
    }
    return known->second.contains(place);
  }

 private:
  const fs::path top_;
  std::vector<std::pair<std::uint64_t, std::string>> steps_;  // when, and to which commit
  std::map<std::string, std::set<fs::path>> changed_;         // since these commits
};

// What the current commit has of files in a working tree, in the form that they have there.
void add_committed(const fs::path& top, const std::vector<fs::path>& files,
                   std::map<fs::path, FileState>& all) {
  std::vector<std::string> names;
  for (const fs::path& it : files) names.push_back("HEAD:" + it.lexically_relative(top).native());
  const Blobs blobs(top, names);
  const std::string differ =
      git_bytes(top, {"diff", "--name-only", "--no-renames", "-z", "HEAD", "--"});
  const auto changed = split_records(differ);
  for (std::size_t at = 0; at < files.size(); ++at) {
    const auto& text = blobs.texts()[at];
    const bool is_changed = std::ranges::count(changed, names[at].substr(5)) > 0;
    FileState& state = all[files[at]];
    if (text)
      state =
          is_changed ? FileState{.exists = true, .content = std::string(*text)} : look(files[at]);
  }
}

// Whether something of the edit is in the text. Nothing where others have changed the same lines.
std::optional<bool> has_any(const FileState& text, const FileMutation& edit) {
  const auto rest = without(text, {&edit, 1});
  return rest ? std::optional(!has_same_content(*rest, text)) : std::nullopt;
}

// How many of a file's edits the commit has, from the first on. The user's own lines may stand
// beside them. But what he has left out is still to be looked at.
std::size_t count_committed(const OpenReview& review,
                            const std::vector<const OperationRecord*>& edits, const FileState& text,
                            const FileState& present) {
  std::size_t count = 0;
  for (std::size_t at = 0; text.exists && at < edits.size(); ++at) {
    const FileMutation edit = review.mutation(*edits[at]),
                       again{edit.path, edit.after, edit.before};
    const auto is_in = has_any(text, edit), is_here = has_any(present, edit);
    const bool is_whole = is_in == true && has_any(text, again) != true;
    if (is_in == false ? is_here != false : is_here == true && !is_whole) return count;
    if (is_in == true) count = at + 1;
  }
  return count == 0 ? 0 : edits.size();  // of the others nothing is left
}

}  // namespace

std::set<std::string> accept_committed(OpenReview& review, const EventBus& events,
                                       std::uint64_t since) {
  std::set<std::string> ids;
  if (review.index().connection_id) return ids;
  attempt("changes", "What was committed stays up for review", [&] {
    struct Edited {
      fs::path place;  // where the file is now, as far as the session knows
      std::vector<const OperationRecord*> edits;
    };
    std::map<std::pair<std::string, std::size_t>, Edited> edited;
    std::map<fs::path, const OperationRecord*> last;  // at each place, by whichever session
    for (const auto& [session, its] : review.index().sessions) {
      const auto files_of = review.files_of_edits(session);
      for (const OperationRecord& it : its.operations) {
        Edited& file = edited[{session, files_of.at(it.operation_id)}];
        file.place = review.place_of(it.file_path);
        file.edits.push_back(&it);
        const OperationRecord*& known = last[file.place];
        if (!known || known->time() <= it.time()) known = &it;
      }
    }
    std::map<fs::path, FormerHeads> trees;
    std::map<fs::path, std::vector<fs::path>> files;  // by their trees
    for (auto& [file, its] : edited) {
      const fs::path top = top_of(its.place);
      FormerHeads& heads = trees.try_emplace(top, top).first->second;
      std::erase_if(its.edits, [&](const OperationRecord* it) {
        return !heads.has_changed(its.place, std::min(it->time_ms(), since));
      });
      if (!its.edits.empty()) files[top].push_back(its.place);
    }
    std::erase_if(edited, [](const auto& it) { return it.second.edits.empty(); });
    if (edited.empty()) return;
    std::map<fs::path, FileState> committed;
    for (const auto& [top, places] : files) add_committed(top, places, committed);
    const TurnSteps by_user = review.user_writes().since(0);
    std::map<std::string, std::set<std::string>> accepted;
    std::vector<std::pair<std::string, Json>> told;
    for (const auto& [file, its] : edited) {
      const auto& [place, edits] = its;
      const std::string& session = file.first;
      const FileState& text = committed.at(place);
      const std::string left = digest_of(review.state(last.at(place)->after)),
                        now = digest_of(text);
      const bool is_whole =
          left == now || std::ranges::any_of(by_user.steps, [&](const TurnStep& his) {
            return his.file_path == place && his.before == left && his.after == now;
          });
      const std::size_t count =
          is_whole ? edits.size() : count_committed(review, edits, text, look(place));
      std::set<std::string> paths;
      for (std::size_t at = 0; at < count; ++at) {
        accepted[session].insert(edits[at]->operation_id);
        paths.insert(edits[at]->file_path);
      }
      if (count > 0 && count < edits.size()) {
        told.emplace_back("operation_accepted",
                          Json{{"session_id", session},
                               {"operation_id", edits[count - 1]->operation_id},
                               {"file_path", edits[count - 1]->file_path}});
        continue;
      }
      for (const std::string& path : paths) {
        told.emplace_back("file_accepted", Json{{"session_id", session}, {"file_path", path}});
      }
    }
    if (accepted.empty()) return;
    accept_edits(review, accepted);
    for (const auto& [session, its] : accepted) ids.insert(its.begin(), its.end());
    for (const auto& [name, event] : told) events.emit(name, event);
  });
  return ids;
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
