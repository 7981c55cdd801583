#include "changes/review/change_recorder.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/text/charset.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/review/coming_edits.h"
#include "changes/review/file_state.h"
#include "changes/review/moved_files.h"
#include "changes/review/turn_steps.h"
#include "changes/review/writing.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Nothing for what is no text. Where the file isn't in UTF-8, `decoded` has it: others may be too
// large for one more copy.
std::string_view text_of(const FileState& state, std::string& decoded) {
  if (!state.content) return {};
  if (is_utf8(*state.content)) return *state.content;
  return decoded = legible(*state.content).value_or("");
}

std::string type_of(const Edit& edit) {
  if (edit.type) return *edit.type;
  if (edit.before.exists == edit.after.exists) return "modify";
  return edit.after.exists ? "create" : "delete";
}

// What was recorded of the file last, by whomever.
RecordedState last_state(const OpenReview& review, const std::string& file_path) {
  const auto edits = review.edits_on(file_path);
  if (!edits.empty()) return edits.back()->after;
  return review.baseline_of(file_path).value_or(RecordedState());
}

// The engine tells of its edits, and the application may tell of the same ones. Null when this is
// the first time.
const OperationRecord* find_told(const OpenReview& review, const Edit& edit) {
  const OperationRecord* const last = review.last_edit(edit.session_id, edit.file_path);
  const auto holds = [&](const RecordedState& known, const FileState& state) {
    return has_same_content(review.state(known), state);
  };
  const bool is_told = last && last->turn_id.has_value() != edit.turn_id.has_value() &&
                       holds(last->before, edit.before) && holds(last->after, edit.after);
  return is_told ? last : nullptr;
}

}  // namespace

void count_lines(OperationRecord& operation, const FileState& before, const FileState& after) {
  std::string decoded_before, decoded_after;
  const LineDiff diff = line_diff(text_of(before, decoded_before), text_of(after, decoded_after));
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

Json NewEdits::add(const Edit& edit) {
  const auto now = static_cast<std::uint64_t>(unix_nanoseconds());
  constexpr std::uint64_t kSecond = 1'000'000'000;
  const std::uint64_t now_ms = now / 1'000'000;
  if (const OperationRecord* const told = find_told(review_, edit)) return summary_of(*told);
  const RecordedState before = review_.keep(edit.before, last_state(review_, edit.file_path));
  const RecordedState after = review_.keep(edit.after, before);

  SessionEdits& session = review_.edit(edit.session_id);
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
      .real_path = edit.real_path,
      .operation_type = type_of(edit),
      .tool_name = edit.tool,
      .before = before,
      .after = after,
      .timestamp_secs = now / kSecond,
      .timestamp_nanos = static_cast<std::uint32_t>(now % kSecond),
  });
  count_lines(session.operations.back(), edit.before, edit.after);
  add(TurnStep{.turn_id = edit.turn_id,
               .turn_index = edit.turn_index,
               .begun_at_ms = written_at(edit.after, now_ms),
               .ended_at_ms = now_ms,
               .file_path = edit.file_path,
               .found_at_ms = edit.before.changed_at_ms,
               .before = digest_of(edit.before),
               .after = digest_of(edit.after)});
  summaries_.push_back(summary_of(session.operations.back()));
  return summaries_.back();
}

std::string NewEdits::add_instead(const std::vector<std::string>& others, const Edit& edit) {
  // First: it may fail.
  std::string id(add(edit)["operationId"].text().value());
  std::erase_if(review_.edit(edit.session_id).operations, [&](const OperationRecord& it) {
    return std::ranges::count(others, it.operation_id) > 0;
  });
  return id;
}

void NewEdits::add(TurnStep step) {
  const bool is_there = step.file_path && !step.after.empty();
  if (is_there && !review_.index().connection_id) {
    step.identity = file_identity(review_.place_of(*step.file_path));
  }
  noted_.add(std::move(step));
}

void NewEdits::save(const EventBus& events) {
  noted_.save(review_.directory());
  review_.save();
  for (Json& it : std::exchange(summaries_, {})) events.emit("snapshot://recorded", std::move(it));
}

Json record_edit(OpenReview& review, const Edit& edit, const EventBus& events) {
  NewEdits edits(review, edit.session_id);
  Json summary = edits.add(edit);
  edits.save(events);
  return summary;
}

FileMutationPort::Kept ChangeRecorder::keep(const TurnOfTool& by, const std::string& path,
                                            const std::optional<std::string_view>& content,
                                            const std::function<std::string()>& read) {
  return keep_before(*recording_, by, path, content ? sha256_hex(*content) : "", read);
}

void ChangeRecorder::record(const TurnOfTool& by, FileMutation mutation) {
  // Such as a link to nothing that was deleted.
  if (!mutation.before.exists && !mutation.after.exists) return;
  const auto& [store, scope, root, events, heard, beside_tool, unkept, before_turn, folder] =
      *recording_;
  const RecordedPlace place = recorded_place(*recording_, mutation.path);
  if (!scope.is_remote) heard(place.path);
  OpenReview review = store.open(scope);
  record_edit(review,
              {.session_id = by.session_id,
               .turn_id = by.turn_id,
               .turn_index = by.turn_number - 1,
               .tool = by.tool,
               .file_path = place.path,
               .before = std::move(mutation.before),
               .after = std::move(mutation.after),
               .real_path = place.real_path},
              events);
}

std::unique_ptr<FileMutationPort::Watch> ChangeRecorder::watch(const TurnOfTool& by) {
  return std::make_unique<Writing>(recording_, by, between_);
}

}  // namespace brask
