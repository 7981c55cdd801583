#include "changes/review/change_recorder.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>

#include "base/async/cancel.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/change_time.h"
#include "base/log/log.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/review/turn_steps.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Nothing for what is no text.
std::string_view text_of(const FileState& state) {
  return state.content && is_utf8(*state.content) ? std::string_view(*state.content) : "";
}

std::string type_of(const Edit& edit) {
  if (edit.type) return *edit.type;
  if (edit.before.exists == edit.after.exists) return "modify";
  return edit.after.exists ? "create" : "delete";
}

// What was recorded of the file last, by whomever.
RecordedState last_state(const OpenReview& review, const std::string& file_path) {
  const OperationRecord* last = nullptr;
  for (const auto& [id, session] : review.index().sessions) {
    for (const OperationRecord& operation : session.operations) {
      const auto time = [](const OperationRecord& it) {
        return std::pair(it.timestamp_secs, it.timestamp_nanos);
      };
      if (review.is_same_file(operation.file_path, file_path) &&
          (!last || time(operation) >= time(*last))) {
        last = &operation;
      }
    }
  }
  if (last) return last->after;
  const BaselineRecord* const baseline = review.baseline_of(file_path);
  return baseline ? baseline->state : RecordedState();
}

// The engine tells of its edits, and the application may tell of the same ones. Null when this is
// the first time.
const OperationRecord* find_told(const OpenReview& review, const Edit& edit) {
  const auto session = review.index().sessions.find(edit.session_id);
  if (session == review.index().sessions.end()) return nullptr;
  const auto& all = session->second.operations;
  const auto last = std::find_if(all.rbegin(), all.rend(), [&](const OperationRecord& it) {
    return review.is_same_file(it.file_path, edit.file_path);
  });
  const auto holds = [&](const RecordedState& known, const FileState& state) {
    return known.existed == state.exists && review.content(known) == state.content;
  };
  const bool is_told = last != all.rend() &&
                       last->turn_id.has_value() != edit.turn_id.has_value() &&
                       holds(last->before, edit.before) && holds(last->after, edit.after);
  return is_told ? &*last : nullptr;
}

void note_step(const OpenReview& review, const std::string& session_id, TurnStep step) {
  auto noted = TurnSteps::read(review.directory(), session_id);
  noted.add(std::move(step));
  noted.save(review.directory());
}

std::uint64_t now_ms() { return static_cast<std::uint64_t>(unix_milliseconds()); }

// Looks at the files that a session has edited right before and right after a tool that may change
// them without a word.
class LookAtEdited final : public FileMutationPort::Watch {
 public:
  LookAtEdited(ReviewStore& store, const ReviewScope& scope, const EventBus& events,
               const ChangeRecorder::BesideTool& beside_tool, const TurnOfTool& by)
      : store_(store), scope_(scope), events_(events), beside_tool_(beside_tool), by_(by) {
    beside_tool_(by_);
    const OpenReview review = store_.open(scope_);
    for (const auto& [place, last] : last_edits(review)) {
      const FileState found = state_on_disk(place);
      found_[place] = {digest_of(found), found.changed_at_ms};
    }
    begun_at_ms_ = now_ms();
    note_step(
        review, by_.session_id,
        {.turn_id = by_.turn_id, .turn_index = by_.turn_number - 1, .begun_at_ms = begun_at_ms_});
  }
  ~LookAtEdited() override {
    const CancelShield shield;
    try {
      const std::uint64_t ended_at_ms = now_ms();
      beside_tool_(by_);
      end(ended_at_ms);
    } catch (const std::exception& failure) {
      log_warning("changes", "Can't note what " + by_.tool + " has changed: " + failure.what());
    }
  }

 private:
  // The latest step of the session on each file.
  std::map<fs::path, TurnStep> last_edits(const OpenReview& review) const {
    std::map<fs::path, TurnStep> last;
    for (const TurnStep& it : TurnSteps::read(review.directory(), by_.session_id).steps) {
      if (it.file_path) last[review.place_of(*it.file_path).lexically_normal()] = it;
    }
    return last;
  }

  bool is_others(const OpenReview& review, const std::vector<TurnSteps>& all,
                 const std::string& file_path) const {
    return std::ranges::any_of(all, [&](const TurnSteps& session) {
      return session.session_id != by_.session_id &&
             std::ranges::any_of(session.steps, [&](const TurnStep& it) {
               return it.file_path && it.ended_at_ms >= begun_at_ms_ &&
                      review.is_same_file(*it.file_path, file_path);
             });
    });
  }

  void end(std::uint64_t ended_at_ms) {
    OpenReview review = store_.open(scope_);
    const auto meanwhile = TurnSteps::read_since(review.directory(), begun_at_ms_);
    for (const auto& [place, last] : last_edits(review)) {
      const FileState present = state_on_disk(place);
      if (digest_of(present) == last.after) continue;
      if (is_others(review, meanwhile, *last.file_path)) continue;
      // The session may have edited a file meanwhile.
      const auto found = found_.find(place);
      if (found == found_.end() || last.begun_at_ms >= begun_at_ms_ ||
          found->second.digest == last.after) {
        add_to_edits(review, last, present);
      } else if (found->second.digest != digest_of(present)) {
        // Somebody else had changed the file before.
        note_edit(review, last, found->second, present);
      }
    }
    auto noted = TurnSteps::read(review.directory(), by_.session_id);
    const auto this_one = std::ranges::find_if(noted.steps, [&](const TurnStep& it) {
      return !it.file_path && it.turn_id == by_.turn_id && it.begun_at_ms == begun_at_ms_ &&
             it.ended_at_ms == 0;
    });
    if (this_one == noted.steps.end()) return;
    this_one->ended_at_ms = ended_at_ms;
    noted.save(review.directory());
  }

  // Without a review. `found` is what somebody else had made of the file since the last edit.
  struct Found {
    std::string digest;
    std::uint64_t changed_at_ms = 0;
  };
  void note_edit(OpenReview& review, const TurnStep& last, const Found& found,
                 const FileState& present) const {
    const std::uint64_t now = now_ms();
    note_step(review, by_.session_id,
              {.turn_id = by_.turn_id,
               .turn_index = by_.turn_number - 1,
               .begun_at_ms = now,
               .ended_at_ms = now,
               .file_path = last.file_path,
               .found_at_ms = found.changed_at_ms,
               .before = found.digest,
               .after = digest_of(present)});
  }

  // What the user has decided on isn't up for review again.
  void add_to_edits(OpenReview& review, const TurnStep& last, const FileState& present) {
    const auto session = review.index().sessions.find(by_.session_id);
    const OperationRecord* edit = nullptr;
    if (session != review.index().sessions.end()) {
      for (const OperationRecord& it : session->second.operations) {
        if (review.is_same_file(it.file_path, *last.file_path)) edit = &it;
      }
    }
    if (!edit) return note_edit(review, last, {last.after}, present);
    const FileState before{.exists = edit->after.existed,
                           .is_executable = review.was_executable(edit->after),
                           .content = review.content(edit->after)};
    record_edit(review,
                {.session_id = by_.session_id,
                 .turn_id = by_.turn_id,
                 .turn_index = by_.turn_number - 1,
                 .tool = by_.tool,
                 .file_path = edit->file_path,
                 .before = before,
                 .after = present},
                events_);
  }

  ReviewStore& store_;
  const ReviewScope scope_;
  const EventBus events_;
  const ChangeRecorder::BesideTool beside_tool_;
  const TurnOfTool by_;
  std::uint64_t begun_at_ms_ = 0;
  std::map<fs::path, Found> found_;  // what the session has edited
};

}  // namespace

FileState state_on_disk(const fs::path& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0 || S_ISDIR(status.st_mode)) return {};
  FileState state{.exists = true,
                  .is_executable = (status.st_mode & S_IXUSR) != 0,
                  .changed_at_ms = change_time(status)};
  try {
    state.content = read_regular_file(path);
  } catch (const Failure&) {
    // It's there, and that is recorded.
  }
  return state;
}

std::string digest_of(const FileState& state) {
  if (!state.exists) return "";
  return state.content ? sha256_hex(*state.content) : "?";
}

void count_lines(OperationRecord& operation, std::string_view before, std::string_view after) {
  const LineDiff diff = line_diff(before, after);
  operation.lines_added = diff.additions;
  operation.lines_removed = diff.deletions;
  operation.lines_modified = diff.hunks.size();
}

Json summary_of(const OperationRecord& operation) {
  return {{"operationId", operation.operation_id},  {"sessionId", operation.session_id},
          {"turnIndex", operation.turn_index},      {"seqInTurn", operation.seq_in_turn},
          {"filePath", operation.file_path},        {"operationType", operation.operation_type},
          {"toolName", operation.tool_name},        {"linesAdded", operation.lines_added},
          {"linesRemoved", operation.lines_removed}};
}

Json record_edit(OpenReview& review, const Edit& edit, const EventBus& events) {
  const auto now = static_cast<std::uint64_t>(unix_nanoseconds());
  constexpr std::uint64_t kSecond = 1'000'000'000;
  const std::uint64_t now_ms = now / 1'000'000;
  if (const OperationRecord* const told = find_told(review, edit)) return summary_of(*told);
  const RecordedState before = review.keep(edit.before, last_state(review, edit.file_path));
  const RecordedState after = review.keep(edit.after, before);

  ReviewIndex& index = review.edit();
  if (!review.baseline_of(edit.file_path)) {
    index.baselines.emplace(edit.file_path, BaselineRecord{edit.file_path, before, now_ms});
  }
  SessionEdits& session = index.sessions[edit.session_id];
  session.session_id = edit.session_id;
  session.updated_at_ms = now_ms;
  std::uint64_t in_turn = 0;
  for (const OperationRecord& earlier : session.operations) {
    if (earlier.turn_index == edit.turn_index) in_turn = earlier.seq_in_turn + 1;
  }
  session.operations.push_back({
      .operation_id = edit.id ? *edit.id : "op-" + new_hex_id(),
      .session_id = edit.session_id,
      .turn_id = edit.turn_id,
      .turn_index = edit.turn_index,
      .seq_in_turn = in_turn,
      .file_path = edit.file_path,
      .operation_type = type_of(edit),
      .tool_name = edit.tool,
      .before = before,
      .after = after,
      .timestamp_secs = now / kSecond,
      .timestamp_nanos = static_cast<std::uint32_t>(now % kSecond),
  });
  count_lines(session.operations.back(), text_of(edit.before), text_of(edit.after));
  note_step(review, edit.session_id,
            {.turn_id = edit.turn_id,
             .turn_index = edit.turn_index,
             .begun_at_ms = now_ms,
             .ended_at_ms = now_ms,
             .file_path = edit.file_path,
             .found_at_ms = edit.before.changed_at_ms,
             .before = digest_of(edit.before),
             .after = digest_of(edit.after)});
  Json summary = summary_of(session.operations.back());
  review.save();
  events.emit("snapshot://recorded", summary);
  return summary;
}

void ChangeRecorder::record(const TurnOfTool& by, const FileMutation& mutation) {
  // Such as a link to nothing that was deleted.
  if (!mutation.before.exists && !mutation.after.exists) return;
  const std::filesystem::path file = (root_ / mutation.path).lexically_normal();
  if (!scope_.is_remote) heard_(file);
  OpenReview review = store_.open(scope_);
  record_edit(review,
              {.session_id = by.session_id,
               .turn_id = by.turn_id,
               .turn_index = by.turn_number - 1,
               .tool = by.tool,
               .file_path = file,
               .before = mutation.before,
               .after = mutation.after},
              events_);
}

std::unique_ptr<FileMutationPort::Watch> ChangeRecorder::watch(const TurnOfTool& by) {
  if (scope_.is_remote) return nullptr;
  return std::make_unique<LookAtEdited>(store_, scope_, events_, beside_tool_, by);
}

}  // namespace brask
