#include "changes/review/committed_edits.h"

#include <algorithm>
#include <map>
#include <string>

#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "changes/review/file_state.h"
#include "changes/review/review_decisions.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What the commit has of these files; somebody may have changed them since.
std::map<fs::path, FileState> as_committed(const std::vector<fs::path>& files) {
  std::map<fs::path, FileState> all;
  const auto git = git_directories(files.front().parent_path());
  if (!git) return all;
  for (const fs::path& it : files) all.emplace(it, look(it));
  const std::string differ =
      git_bytes(git->top, {"diff", "--name-only", "--no-renames", "-z", "HEAD", "--"});
  for (const std::string_view name : split_records(differ)) {
    const auto known = all.find(git->top / name);
    if (known == all.end()) continue;
    const Output text = run_git(git->top, {"cat-file", "blob", "HEAD:" + std::string(name)});
    known->second = {.exists = text.status.success(), .content = text.text};
  }
  return all;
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

void accept_committed(ReviewStore& reviews, const std::vector<fs::path>& files,
                      const EventBus& events) {
  if (files.empty()) return;
  attempt("changes", "What was committed stays up for review", [&] {
    const auto committed = as_committed(files);
    if (committed.empty()) return;
    const TurnSteps by_user = reviews.user_writes().since(0);
    for (const auto& [records, scope] : reviews.scopes_around({files.begin(), files.end()})) {
      OpenReview review = reviews.open(scope);
      std::map<fs::path, const OperationRecord*> last;  // at each place, by whichever session
      std::map<std::pair<std::string, std::size_t>, std::vector<const OperationRecord*>> edited;
      for (const auto& [session, its] : review.index().sessions) {
        const auto files_of = review.files_of_edits(session);
        for (const OperationRecord& it : its.operations) {
          edited[{session, files_of.at(it.operation_id)}].push_back(&it);
          const OperationRecord*& known = last[review.place_of(it.file_path)];
          if (!known || known->time() <= it.time()) known = &it;
        }
      }
      std::map<std::string, std::set<std::string>> accepted;
      std::vector<std::pair<std::string, Json>> told;
      for (const auto& [file, edits] : edited) {
        const std::string& session = file.first;
        const fs::path place = review.place_of(edits.back()->file_path);  // it may have moved there
        const auto text = committed.find(place);
        if (text == committed.end()) continue;
        const std::string left = digest_of(review.state(last.at(place)->after)),
                          now = digest_of(text->second);
        const bool is_whole =
            left == now || std::ranges::any_of(by_user.steps, [&](const TurnStep& his) {
              return his.file_path == place && his.before == left && his.after == now;
            });
        const std::size_t count =
            is_whole ? edits.size() : count_committed(review, edits, text->second, look(place));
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
      if (accepted.empty()) continue;
      accept_edits(review, accepted);
      for (const auto& [name, event] : told) events.emit(name, event);
    }
  });
}

}  // namespace brask
