/*
 * Registers the commands of a review, and handles itself those that change its records. A new edit
 * gets its two states from what the caller says, from the disk, or from both; if asked to, the
 * command also writes the new state to disk before record_edit notes the change. Forgetting a
 * session saves the records first and then tells the listeners.
 */
#include "agent/workspace/staged_write.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "changes/review/change_recorder.h"
#include "changes/review/review_commands.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// What the caller says of a file, if it says what it holds.
std::optional<FileState> told_state(const Json& params, MemberNames content, MemberNames existed) {
  // The content decides whether anything is told: the flag alone counts for nothing. A caller that
  // means a file which wasn't there has to send some content along with false.
  const auto text = deciding_text(params, content);
  if (!text) return std::nullopt;
  return FileState{.exists = first_boolean(params, existed).value_or(true),
                   .content = std::string(*text)};
}

void write(const fs::path& path, const FileState& state) {
  const char* const what =
      state.exists ? "Failed to write file '{}'" : "Failed to delete file '{}'";
  or_os_error(fill_in(what, path.string()), [&] {
    if (state.exists && state.content) staged_write::replace(path, *state.content);
    // The status of the link itself is asked, so a link whose target is gone is still found and
    // removed.
    if (!state.exists && fs::exists(fs::symlink_status(path))) staged_write::remove(path);
  });
}

}  // namespace

void add_review_commands(Router& router, ReviewStore& reviews, IsBusy is_busy) {
  add_recording_commands(router, reviews);
  add_decision_commands(router, reviews);
  add_query_commands(router, reviews);
  add_storage_commands(router, reviews, std::move(is_busy));
}

void add_recording_commands(Router& router, ReviewStore& reviews) {
  router.add("create_file_snapshot", kDecides, [&](Call& call) {
    const Json& params = call.params();
    OperationRecord edit{
        .operation_id = call.optional_deciding_text("operationId", "operation_id").value_or(""),
        .session_id = session_of(call),
        .turn_index = first_natural(params, {"turnIndex", "turn_index"}).value_or(0),
        .file_path = file_of(call),
        .operation_type =
            call.optional_deciding_text("operationType", "operation_type").value_or(""),
        .tool_name = call.optional_deciding_text("toolName", "tool_name").value_or("Edit")};
    OpenReview review = reviews.open(reviews.scope_of(params));
    auto before = told_state(params, {"beforeContent", "before_content"},
                             {"beforeExisted", "before_existed"});
    auto after = told_state(params, {"afterContent", "after_content", "content"},
                            {"afterExisted", "after_existed"});
    // Without a told state for afterwards there is nothing to write, so the request to apply is
    // dropped.
    const bool applies =
        first_boolean(params, {"applyToDisk", "apply_to_disk"}).value_or(false) && after;
    // Who tells all may speak of files that are out of reach.
    if (!before || !after || applies) {
      fs::path path = review.resolve(edit.file_path);
      // The record takes the new path as well, so that it names the file which is really written.
      // A deletion keeps the path of the link, as the link is what goes.
      if (applies && after->exists && fs::is_symlink(fs::symlink_status(path))) {
        // What is written there goes to the file behind the link.
        edit.file_path = path = resolved_path(review.index().workspace_path, path);
      }
      FileState present = look(path);
      if (applies && present.exists) {
        // What is there goes now, whatever the caller has seen there. A large file isn't read.
        const std::uint64_t changed_at_ms = present.changed_at_ms;
        // This has to come before the write, which destroys the old content on disk. The state is
        // read back from what was kept, and the time of change is carried over by hand.
        before = present = review.state(review.keep(present));
        before->changed_at_ms = changed_at_ms;
      }
      if (!before) before = present;
      // When the caller doesn't tell the new state and nothing is applied, the file is taken to
      // hold it already.
      if (!after) after = present;
      if (applies) write(path, *after);
    }
    return record_edit(review, std::move(edit), *before, *after, call.events());
  });
  router.add("delete_snapshot_session", kDecides, [&](Call& call) {
    const std::string session = session_of(call);
    const ReviewScope scope = reviews.scope_of(call.params());
    bool removed = false;
    {
      // The block closes the review before the event goes out. The event is sent even if there was
      // nothing to remove, and removed says which it was.
      OpenReview review = reviews.open(scope);
      removed = review.forget(session);
      review.save_and_clean();
    }
    const Json answer{{"sessionId", session}, {"removed", removed}};
    Json event = answer;
    event.set("workspaceId", scope.workspace_id);
    call.events().emit("snapshot://session_deleted", std::move(event));
    return answer;
  });
}

}  // namespace brask
