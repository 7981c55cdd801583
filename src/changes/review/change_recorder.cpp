/*
 * Turns the states of a file before and after an edit into a record in its session's review.
 * NewEdits::add skips an edit that is already there, has the review keep both states, notes the
 * step among those of the session and queues the edit. Its save() writes the steps, then the
 * review, and then emits one event for each queued edit. ChangeRecorder is the way in for the
 * agent's tools: record() puts a finished edit through all of this at once, while keep() and
 * keep_lost_by() set contents aside before a change.
 */
#include "changes/review/change_recorder.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/text/charset.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/review/coming_edits.h"
#include "changes/review/command_losses.h"
#include "changes/review/writing.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Nothing for what is no text. Where the file isn't in UTF-8, `decoded` has it: others may be too
// large for one more copy.
std::string_view text_of(const FileState& state, std::string& decoded) {
  if (!state.content) return {};
  if (is_utf8(*state.content)) return *state.content;
  // The view points into `decoded`, so that string has to live as long as the result is used.
  // Bytes that can't be made legible count as an empty text.
  return decoded = legible(*state.content).value_or("");
}

// The engine tells of its edits, and the application may tell of the same ones. Null when this is
// the first time.
const OperationRecord* find_told(const OpenReview& review, const OperationRecord& edit,
                                 const FileState& before, const FileState& after) {
  const OperationRecord* const last = review.last_edit(edit.session_id, edit.file_path);
  const auto holds = [&](const RecordedState& known, const FileState& state) {
    return has_same_content(review.state(known), state);
  };
  // Exactly one of the two must have a turn id, as that tells the two sources apart. An edit with
  // an id is matched by the same one without, but two with ids both go on record, even with equal
  // contents.
  const bool is_told = last && last->turn_id.has_value() != edit.turn_id.has_value() &&
                       holds(last->before, before) && holds(last->after, after);
  return is_told ? last : nullptr;
}

}  // namespace

void count_lines(OperationRecord& operation, const FileState& before, const FileState& after) {
  std::string decoded_before, decoded_after;
  const LineCounts changed =
      count_changed_lines(text_of(before, decoded_before), text_of(after, decoded_after));
  operation.lines_added = changed.additions;
  operation.lines_removed = changed.deletions;
  // Counts hunks rather than lines: one run of changed lines adds one here, however long it is.
  operation.lines_modified = changed.hunks;
}

Json summary_of(const OperationRecord& operation) {
  return {{"operationId", operation.operation_id},  {"sessionId", operation.session_id},
          {"turnIndex", operation.turn_index},      {"seqInTurn", operation.seq_in_turn},
          {"filePath", operation.file_path},        {"operationType", operation.operation_type},
          {"toolName", operation.tool_name},        {"linesAdded", operation.lines_added},
          {"linesRemoved", operation.lines_removed}};
}

const OperationRecord& NewEdits::add(OperationRecord edit, const FileState& before,
                                     const FileState& after) {
  // Gives the earlier record and queues nothing, so save() emits no second event for it.
  if (const OperationRecord* const told = find_told(review_, edit, before, after)) return *told;
  edit.before = review_.keep(before);
  edit.after = review_.keep(after);
  // Comes after keep(), since the step takes its earlier mode from `edit.before`, and before
  // time_ms() is asked below, since it sets the timestamp.
  note(edit, digest_of(before), before.changed_at_ms, after);
  if (edit.operation_id.empty()) edit.operation_id = "op-" + new_hex_id();
  if (edit.operation_type.empty()) {
    edit.operation_type = before.exists == after.exists ? "modify"
                          : after.exists                ? "create"
                                                        : "delete";
  }
  count_lines(edit, before, after);
  SessionEdits& session = review_.edit(edit.session_id);
  session.updated_at_ms = edit.time_ms();
  // The last operation of the same turn decides: after 0 and 1 in turn 2, the next one there gets
  // 2. The first of a turn keeps the number it came with.
  for (const OperationRecord& earlier : session.operations) {
    if (earlier.turn_index == edit.turn_index) edit.seq_in_turn = earlier.seq_in_turn + 1;
  }
  session.operations.push_back(edit);
  return added_.emplace_back(std::move(edit));
}

void NewEdits::note(OperationRecord& edit, std::string before, std::uint64_t found_at_ms,
                    const FileState& after) {
  constexpr std::uint64_t kSecond = 1'000'000'000;
  const auto now = static_cast<std::uint64_t>(unix_nanoseconds());
  edit.timestamp_secs = now / kSecond;
  edit.timestamp_nanos = static_cast<std::uint32_t>(now % kSecond);
  const std::uint64_t ended_at_ms = edit.time_ms();
  // Only a file that exists on this machine is looked up on disk, for its identity and for a mode
  // that `after` lacks. Otherwise `place` stays empty and mustn't be used.
  const bool is_here = after.exists && !review_.index().connection_id;
  const fs::path place = is_here ? review_.place_of(edit.file_path) : fs::path();
  noted_.add({.turn_id = edit.turn_id,
              .turn_index = edit.turn_index,
              // Others may have kept a checkpoint since the file was written.
              .begun_at_ms = after.changed_at_ms > 0
                                 ? std::min(std::max(after.changed_at_ms, began_), ended_at_ms)
                                 : ended_at_ms,
              .ended_at_ms = ended_at_ms,
              .file_path = edit.file_path,
              .found_at_ms = found_at_ms,
              .before = std::move(before),
              .after = digest_of(after),
              .mode_before = edit.before.mode,
              .mode_after = after.mode || !is_here ? after.mode : glance(place).mode,
              .folder_mode = edit.folder_mode,
              .identity = is_here ? file_identity(place) : ""});
}

void NewEdits::save(const EventBus& events) {
  // A failure in either write leaves before the loop, so no event tells of an edit that wasn't
  // saved. The exchange empties the queue, and a second save() repeats no event.
  noted_.save(review_.directory());
  review_.save();
  for (const OperationRecord& it : std::exchange(added_, {})) {
    events.emit("snapshot://recorded", summary_of(it));
  }
}

Json record_edit(OpenReview& review, OperationRecord edit, const FileState& before,
                 const FileState& after, const EventBus& events) {
  NewEdits edits(review, edit.session_id);
  // The summary has to be made before save(), which destroys the queued record that add() refers
  // to.
  Json summary = summary_of(edits.add(std::move(edit), before, after));
  edits.save(events);
  return summary;
}

FileMutationPort::Kept ChangeRecorder::keep(const TurnOfTool& by, const std::string& path,
                                            const std::optional<std::string_view>& content,
                                            const std::function<std::string()>& read) {
  // An empty digest means that the file is to be removed. Writing an empty file is different: its
  // content is present, and the hash of no bytes is still a digest.
  return keep_before(*recording_, by, path, content ? sha256_hex(*content) : "", read);
}

void ChangeRecorder::record(const TurnOfTool& by, FileMutation mutation) {
  // Such as a link to nothing that was deleted.
  if (!mutation.before.exists && !mutation.after.exists) return;
  const ChangeRecording& recording = *recording_;
  OperationRecord edit = edit_by(recording, by, mutation.path);
  if (!recording.scope.is_remote) recording.heard(edit.file_path);
  OpenReview review = recording.store.open(recording.scope);
  record_edit(review, std::move(edit), mutation.before, mutation.after, recording.events);
}

std::unique_ptr<FileMutationPort::Watch> ChangeRecorder::watch(const TurnOfTool& by) {
  return std::make_unique<Writing>(recording_, by);
}

// The object keeps the endangered files as it is made and records their fate as it is destroyed,
// so it has to exist before the command starts and last until that has ended. It shares the
// recording and may outlive this recorder. There is none for a remote scope, as it looks at files
// on this machine.
std::unique_ptr<FileMutationPort::Watch> ChangeRecorder::keep_lost_by(
    const TurnOfTool& by, const ExecShellIntent& command) {
  if (recording_->scope.is_remote) return nullptr;
  return std::make_unique<CommandLosses>(recording_, by, command);
}

}  // namespace brask
