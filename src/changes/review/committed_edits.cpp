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

// Whether anything of the edit is in the text.
bool takes_away(const FileState& text, const FileMutation& edit) {
  const auto rest = without(text, {&edit, 1});
  return rest && !has_same_content(*rest, text);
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
      std::vector<const OperationRecord*> all;  // by whichever session
      for (const auto& [session, edits] : review.index().sessions) {
        for (const OperationRecord& it : edits.operations) {
          if (committed.contains(review.place_of(it.file_path))) all.push_back(&it);
        }
      }
      std::ranges::stable_sort(all, {}, &OperationRecord::time);
      std::map<fs::path, std::vector<const OperationRecord*>> done;
      EditedFiles edited;
      for (const OperationRecord* it : all) {
        edited.emplace(it->session_id, it->file_path);
        done[review.place_of(it->file_path)].push_back(it);
      }
      std::vector<OperationRecord> in_part;  // the last of those that are in the commit
      std::erase_if(edited, [&](const auto& it) {
        const fs::path place = review.place_of(it.second);
        const std::vector<const OperationRecord*>& records = done.at(place);
        const FileState& text = committed.at(place);
        const std::string left = digest_of(review.state(records.back()->after)),
                          now = digest_of(text);
        if (left == now) return false;
        // The user's own lines may stand beside those of the agent. But what he has left out of the
        // commit is still to be looked at.
        const FileState here = look(place);
        const OperationRecord* last = nullptr;
        for (const OperationRecord* one : records) {
          if (one->session_id != it.first || !text.exists) continue;
          const FileMutation edit = review.mutation(*one),
                             again{edit.path, edit.after, edit.before};
          const bool is_in = takes_away(text, edit);
          if ((!is_in || takes_away(text, again)) && takes_away(here, edit)) {
            if (last) in_part.push_back(*last);
            return true;
          }
          if (is_in) last = one;
        }
        if (last) return false;
        return std::ranges::none_of(by_user.steps, [&](const TurnStep& his) {
          return his.file_path == place && his.before == left && his.after == now;
        });
      });
      for (const OperationRecord& it : in_part) {
        const std::string file = accept_operation(review, it.session_id, it.operation_id);
        events.emit("operation_accepted", {{"session_id", it.session_id},
                                           {"operation_id", it.operation_id},
                                           {"file_path", file}});
      }
      if (edited.empty()) continue;
      accept_files(review, edited);
      for (const auto& [session, file] : edited) {
        events.emit("file_accepted", {{"session_id", session}, {"file_path", file}});
      }
    }
  });
}

}  // namespace brask
