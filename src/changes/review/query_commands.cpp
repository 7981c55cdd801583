/*
 * Answers questions about recorded edits: texts before and after, counts, histories and lists of
 * files, turns and sessions. Most commands go through find_to_show, which opens the review with
 * open_for_user and passes it to a function that builds the answer from the index and, where the
 * present text matters, from the disk. The statistics of the whole store open the review directly,
 * without waiting for a hold, and the question about git isolation opens none.
 */
#include <array>
#include <chrono>
#include <functional>
#include <set>

#include "base/files/directory_size.h"
#include "base/text/charset.h"
#include "base/text/line_diff.h"
#include "base/time/rfc3339.h"
#include "changes/review/change_recorder.h"
#include "changes/review/committed_edits.h"
#include "changes/review/review_commands.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

// Finds what is to be shown. What is committed by now nobody can refuse any more.
auto find_to_show(ReviewStore& reviews, const Call& call, const auto& find) {
  // The review is there only as the argument of find, so what find returns should hold copies and
  // no references into the records.
  return CommittedEdits(call.events()).accept([&] { return open_for_user(reviews, call); }, find);
}

using Operations = std::vector<OperationRecord>;

// Goes session by session in the order of the index, so the result as a whole isn't sorted by
// time.
Operations all_operations(const OpenReview& review) {
  Operations all;
  for (const auto& [id, session] : review.index().sessions) {
    all.insert(all.end(), session.operations.begin(), session.operations.end());
  }
  return all;
}

// Each value once, in order.
JsonArray distinct(const Operations& operations, auto member) {
  // The element 0 stands inside decltype and is never read, so an empty list is fine and gives an
  // empty array. The set sorts: turns 3, 1, 3 come out as 1, 3.
  std::set<std::remove_cvref_t<decltype(std::invoke(member, operations[0]))>> values;
  for (const OperationRecord& operation : operations) {
    values.insert(std::invoke(member, operation));
  }
  return {values.begin(), values.end()};
}

// Nothing when it can't be read, or is no text.
std::optional<std::string> text_on_disk(const OpenReview& review, const std::string& file_path) {
  try {
    // Only Failure is caught here, which covers a path that can't be resolved. Other exceptions go
    // on to the caller.
    if (const auto bytes = read_regular_file(review.resolve(file_path))) return legible(*bytes);
  } catch (const Failure&) {
    // Whoever asks has something else to show.
  }
  return std::nullopt;
}

// What a session has done to a file.
struct FileTexts {
  // Both texts are copies, so they can be compared after the review is closed.
  std::string before;
  std::string after;
  std::string kind = "modify";  // as its first edit has it
};

// From before the first edit until now. With the id of an operation only that one counts.
FileTexts file_texts(const OpenReview& review, const std::string& session_id,
                     const std::string& named,
                     const std::optional<std::string>& operation_id = {}) {
  const std::string file_path = review.recorded_path(named);
  const auto is_of_file = review.edits_file(session_id, file_path);
  const OperationRecord* first = nullptr;
  const OperationRecord* last = nullptr;
  for (const OperationRecord& operation : review.edits_of(session_id)) {
    // Without an id the optional is empty and equals no string, so the loop goes on to look for
    // the first and the last edit.
    if (operation.operation_id == operation_id) {
      return {review.text(operation.before), review.text(operation.after)};
    }
    // Two different tests are at work: the one from edits_file finds where the history of the file
    // begins, the one by path finds its latest edit. Below, first is dereferenced as soon as last
    // is set, so the test from edits_file has to accept an edit no later than the one by path
    // does.
    if (!first && is_of_file(operation)) first = &operation;
    if (review.is_same_file(operation.file_path, file_path)) last = &operation;
  }
  const auto present = text_on_disk(review, file_path);
  // A file that the session hasn't edited gets the same text twice, which shows as no change.
  if (!last) return {present.value_or(""), present.value_or("")};
  // The disk goes before the record, so what was changed after the last edit is shown as well. The
  // recorded text steps in when the file is gone, can't be read or is no text.
  return {review.text(first->before), present ? *present : review.text(last->after),
          first->operation_type};
}

std::string time_of(const OperationRecord& operation) {
  using namespace std::chrono;
  // The sum below is counted in nanoseconds, with 64 bits and a sign, which ends near 9.22e18.
  // This limit makes 9.0e18 of it, so the sum can't overflow. A record beyond it, or with a whole
  // second or more in its nanoseconds, gets the present time.
  constexpr std::uint64_t kLast = 9'000'000'000;  // in the year 2255
  const bool is_time = operation.timestamp_secs <= kLast && operation.timestamp_nanos < 1e9;
  return to_rfc3339(
      is_time ? Moment(seconds(operation.timestamp_secs) + nanoseconds(operation.timestamp_nanos))
              : Moment(system_clock::now()),
      "+00:00");
}

// Here blocks_changed is filled from lines_modified, and the status knows two values: whatever
// isn't accepted is applied.
Json shown(const OperationRecord& operation) {
  return {{"operation_id", operation.operation_id},
          {"session_id", operation.session_id},
          {"turn_index", operation.turn_index},
          {"seq_in_turn", operation.seq_in_turn},
          {"file_path", operation.file_path},
          {"tool_name", operation.tool_name},
          {"operation_type", operation.operation_type},
          {"status", operation.accepted ? "accepted" : "applied"},
          {"timestamp", time_of(operation)},
          {"diff_summary",
           {{"lines_added", operation.lines_added},
            {"lines_removed", operation.lines_removed},
            {"blocks_changed", operation.lines_modified}}}};
}

// An edit without a blob from before gets a made-up id that ends in its own operation id, so two
// such edits don't share one.
Json in_history(const OperationRecord& operation) {
  const auto& before = operation.before.blob_id;
  return {{"session_id", operation.session_id},
          {"turn_index", operation.turn_index},
          {"snapshot_id", before ? *before : "empty_snapshot_" + operation.operation_id},
          {"timestamp",
           {{"secs_since_epoch", operation.timestamp_secs},
            {"nanos_since_epoch", operation.timestamp_nanos}}},
          {"operation_type", operation.operation_type},
          {"tool_name", operation.tool_name}};
}

// Under the names of two commands.
Json file_diff(const Call& call, ReviewStore& reviews, const std::array<const char*, 4>& names) {
  // The names stand for path, text before, text after and first changed line, in this order. The
  // path goes back as the caller wrote it, not as it is recorded.
  const std::string session = session_of(call), path = file_of(call);
  const auto operation = call.optional_deciding_text("operationId", "operation_id");
  // Nobody waits for the records while we compare.
  const FileTexts texts = find_to_show(reviews, call, [&](const OpenReview& review) {
    return file_texts(review, session, path, operation);
  });
  const auto first_line = line_diff(texts.before, texts.after).anchor();
  return {
      {names[0], path}, {names[1], texts.before}, {names[2], texts.after}, {names[3], first_line}};
}

Json turn_files(const Call& call, const OpenReview& review) {
  const std::string session = session_of(call);
  const auto turn = first_natural(call.params(), {"turnIndex", "turn_index"});
  // Turn 0 is a valid answer here, as the optional is tested and not the number.
  if (!turn) throw Failure("Missing 'turnIndex' parameter");
  // This is a copy, so the erasing below leaves the records as they are.
  Operations operations = review.edits_of(session);
  std::erase_if(operations, [&](const auto& it) { return it.turn_index != *turn; });
  return distinct(operations, &OperationRecord::file_path);
}

Json file_statistics(const Call& call, ReviewStore& reviews) {
  const std::string session = session_of(call), path = file_of(call);
  const FileTexts texts = find_to_show(
      reviews, call, [&](const OpenReview& review) { return file_texts(review, session, path); });
  // Whole texts are compared, not the counts of single edits added up. Five lines that one edit
  // added and a later one took out again count as nothing, and what the user has changed on disk
  // since is counted too.
  const LineCounts changed = count_changed_lines(texts.before, texts.after);
  return {{"filePath", path},
          {"linesAdded", changed.additions},
          {"linesRemoved", changed.deletions},
          {"approximate", false},
          {"changeKind", texts.kind}};
}

Json operation_summary(const Call& call, const OpenReview& review) {
  const std::string session = session_of(call);
  return summary_of(review.edit_of(session, call.deciding_text("operationId", "operation_id")));
}

Json session_statistics(const Call& call, const OpenReview& review) {
  const std::string session = session_of(call);
  const Operations& all = review.edits_of(session);
  // Files and turns count once each, changes count every operation: three edits of one file in one
  // turn give 1, 1 and 3.
  return {{"session_id", session},
          {"total_files", distinct(all, &OperationRecord::file_path).size()},
          {"total_turns", distinct(all, &OperationRecord::turn_index).size()},
          {"total_changes", all.size()}};
}

Json file_history(const Call& call, const OpenReview& review) {
  const std::string path = review.recorded_path(file_of(call));
  JsonArray history;
  for (const OperationRecord& operation : all_operations(review)) {
    if (review.is_same_file(operation.file_path, path)) history.push_back(in_history(operation));
  }
  return history;
}

Json since_baseline(const Call& call, const OpenReview& review) {
  const std::string path = file_of(call);
  const auto baseline = review.baseline_of(review.recorded_path(path));
  // Without a baseline the original is empty, and so is the modified text when the file is gone or
  // is no text. Such a file can't be told from an empty one by this answer.
  return {{"filePath", path},
          {"originalContent", baseline ? review.text(*baseline) : ""},
          {"modifiedContent", text_on_disk(review, path).value_or("")}};
}

}  // namespace

// Waits up to ten seconds for the hold on the records of this project and then opens them with it.
// When the time is over it throws a Failure whose text tells the user what to do.
OpenReview open_for_user(ReviewStore& reviews, const Call& call) {
  constexpr auto kPatience = std::chrono::seconds(10);
  ReviewScope scope;
  auto held = within(kPatience, [&] {
    // The scope is set along with the hold, so that the one opened below is the one that is held.
    scope = reviews.scope_of(call.params());
    return reviews.hold({scope});
  });
  if (!held) {
    throw Failure(
        "Another window is still noting changes of this project. If it doesn't answer any more, "
        "close it");
  }
  return reviews.open(scope, std::make_shared<const ReviewStore::Hold>(*std::move(held)));
}

void add_query_commands(Router& router, ReviewStore& reviews) {
  router.add("check_git_isolation",
             [&](Call& call) { return isolation(call.params(), reviews.workspaces()); });
  router.add("get_snapshot_system_stats", [&](Call& call) -> Json {
    const ReviewScope scope = reviews.scope_of(call.params());
    const auto directory = reviews.directory_of(scope);
    Json answer{{"git_isolated", isolation(call.params(), reviews.workspaces())["git_isolated"]},
                {"marivex_dir", directory.native()}};
    {
      // The block closes the review before the directory is measured, so it isn't kept open while
      // all the files are counted.
      const OpenReview review = reviews.open(scope);
      answer.set("total_sessions", review.index().sessions.size());
      answer.set("total_operations", all_operations(review).size());
    }
    answer.set("total_bytes", directory_size(directory));
    return answer;
  });
  // This command and the next do the same work and differ only in how the members of the answer
  // are spelled.
  router.add("get_file_diff", [&](Call& call) {
    return file_diff(call, reviews,
                     {"file_path", "original_content", "modified_content", "anchor_line"});
  });
  router.add("get_operation_diff", [&](Call& call) {
    return file_diff(call, reviews,
                     {"filePath", "originalContent", "modifiedContent", "anchorLine"});
  });
  router.add("get_session_file_diff_stats",
             [&](Call& call) { return file_statistics(call, reviews); });
  const auto add = [&](const char* name, Json (*answer)(const Call&, const OpenReview&)) {
    // The router keeps this handler after the function has returned, so the pointer is copied; a
    // reference to the parameter would dangle. The store is taken by reference and has to outlive
    // the router's handlers.
    router.add(name, [&reviews, answer](Call& call) {
      return find_to_show(reviews, call,
                          [&](const OpenReview& review) { return answer(call, review); });
    });
  };
  add("get_session_files", [](const Call& call, const OpenReview& review) -> Json {
    return distinct(review.edits_of(session_of(call)), &OperationRecord::file_path);
  });
  add("get_session_turns", [](const Call& call, const OpenReview& review) -> Json {
    return distinct(review.edits_of(session_of(call)), &OperationRecord::turn_index);
  });
  add("get_turn_files", turn_files);
  add("get_operation_summary", operation_summary);
  add("get_session_operations", [](const Call& call, const OpenReview& review) -> Json {
    JsonArray all;
    for (const auto& operation : review.edits_of(session_of(call))) {
      all.push_back(shown(operation));
    }
    return all;
  });
  add("get_session_stats", session_statistics);
  add("get_snapshot_sessions", [](const Call&, const OpenReview& review) -> Json {
    JsonArray ids;
    for (const auto& [id, session] : review.index().sessions) ids.push_back(id);
    return ids;
  });
  add("get_file_change_history", file_history);
  add("get_all_modified_files", [](const Call&, const OpenReview& review) -> Json {
    return distinct(all_operations(review), &OperationRecord::file_path);
  });
  add("get_baseline_snapshot_diff", since_baseline);
}

}  // namespace brask
