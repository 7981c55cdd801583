/*
 * Tests how server messages are read and written, and how a client takes the result out of a
 * response. Most cases are JSON text put together from the shared fragments below, and passed_on
 * sends each through the reader that fits it and back through write_server_message. Canonical text
 * has to come back unchanged, while looser text has to come back canonical. The remaining tests
 * check the wording of decoding faults and the order in which result_of makes its checks.
 */
#include "search/protocol/responses.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "search/protocol/call_code.h"

namespace brask::search::protocol {
namespace {

// The least that reads as a status, and how that is written.
const std::string kLeastStatus =
    R"({"probe_healthy":true,"dirty_files":{"new":3,"deleted":2,"modified":1,"moved":5},)"
    R"("phase":{"ready_dirty":null},"repo_id":"r","repo_path":"/w","storage_root":"/s",)"
    R"("base_snapshot_root":"/s/b","workspace_overlay_root":"/s/o"})";
// What the least status becomes once read and written: members are put in order, the unknown
// "moved" is dropped, and the phase given as an object turns into a plain word. Absent values are
// treated in two ways: some, such as snapshot_key, are written as null, while others, such as
// base_head_commit, are left out.
const std::string kStatus =
    R"({"repo_id":"r","repo_path":"/w","storage_root":"/s","base_snapshot_root":"/s/b",)"
    R"("workspace_overlay_root":"/s/o","phase":"ready_dirty","snapshot_key":null,)"
    R"("base_delta_depth":0,"base_delta_bytes":0,"cached_head_count":0,)"
    R"("base_compaction_recommended":false,"last_probe_unix_secs":null,)"
    R"("last_rebuild_unix_secs":null,"dirty_files":{"modified":1,"deleted":2,"new":3},)"
    R"("active_task_id":null,"probe_healthy":true,"workspace_probe_pending":false,)"
    R"("last_error":null})";
// Fills in the optional members too, including those that the status above leaves out when they
// are absent. The base_delta_depth of 4294967295 is the largest that fits in 32 bits; one more is
// refused in a later test.
const std::string kFullStatus =
    R"({"repo_id":"r","repo_path":"/w","storage_root":"/s","base_snapshot_root":"/s/b",)"
    R"("workspace_overlay_root":"/s/o","phase":"opening","snapshot_key":"k",)"
    R"("base_head_commit":"a","workspace_head_commit":"b","overlay_head_commit":"c",)"
    R"("overlay_base_manifest_id":"d","base_manifest_id":"e","base_delta_depth":4294967295,)"
    R"("base_delta_bytes":1,"base_advance_target_head":"b","cached_head_count":2,)"
    R"("base_compaction_recommended":true,"last_probe_unix_secs":3,"last_rebuild_unix_secs":4,)"
    R"("dirty_files":{"modified":0,"deleted":0,"new":0},"active_task_id":"t",)"
    R"("probe_healthy":false,"workspace_probe_pending":true,"last_error":"x",)"
    R"("last_maintenance_error":"y","overlay":{"base_manifest_id":"e","committed_seq_no":1,)"
    R"("last_seq_no":2,"uncommitted_ops":1,"pending_docs":3,"active_segments":4,)"
    R"("active_delete_segments":5,"merge_requested":true,"merge_running":false,)"
    R"("merge_attempts":6,"merge_completed":7,"merge_failed":8,"last_merge_error":"z"}})";
const std::string kTask =
    R"({"task_id":"t","workspace_id":"r","kind":"refresh_workspace","state":"queued","phase":null,)"
    R"("message":"m","processed":0,"total":null,"started_unix_secs":1,"updated_unix_secs":2,)"
    R"("finished_unix_secs":null,"cancellable":true,"error":null})";
// Has no braces, because the plain and the grouped search results each go on with members of their
// own. The compact form carries the same five numbers under one-letter names.
const std::string kCounts =
    R"("candidate_docs":3,"searches_with_match":1,"bytes_searched":120,"matched_lines":2,)"
    R"("matched_occurrences":2)";

// The argument begins with the value of "kind", quotes included, and may go on with further
// members. Passing "pong","now_unix_secs":7 gives a complete response with id 1.
std::string result(const std::string& members) {
  return R"({"jsonrpc":"2.0","id":1,"result":{"kind":)" + members + "}}";
}

std::string passed_on(const std::string& text) {
  // The presence of "method" picks the reader. It has to be looked for first, because the response
  // envelope is closed and would refuse that member as unknown.
  if (!parse_json(text).find("method")) return write_server_message(read_response(text));
  return write_server_message(read_envelope(text, &NotificationEnvelope::notification));
}

TEST(ServerMessage, PassesUnchanged) {
  const std::string found = R"("repo_id":"r","backend":"rg_fallback","status":)" + kStatus;
  // The path contains quotation marks, so the escaping is checked in both directions as well.
  const std::string files = R"([["lib/\"util\".txt",[4,9]]])";
  const std::string summary =
      R"({"files_with_matches":1,"top_files":[{"path":"lib/\"util\".txt","matched_lines":2}]})";
  // The first message has neither result nor error and still passes: reading does not demand one,
  // and it is left to result_of to object. In the second, the free-form data of an error keeps its
  // nested null.
  const std::vector<std::string> messages = {
      R"({"jsonrpc":"2.0"})",
      R"({"jsonrpc":"2.0","id":1,"error":{"code":-32001,"message":"no","data":{"a":[null]}}})",
      result(R"("initialize_result","protocol_version":1,"server_info":{"name":"quarrix",)"
             R"("version":"0.2.16"},"capabilities":{"workspace_open":true,"workspace_ensure":true,)"
             R"("workspace_list":false,"workspace_refresh":true,"base_snapshot_build":true,)"
             R"("base_snapshot_rebuild":true,"task_status":true,"task_cancel":true,)"
             R"("search_query":true,"glob_query":true,"progress_notifications":true,)"
             R"("status_notifications":true},"search":{"search_modes":["files_with_matches",)"
             R"("line_matches","count_only","count_matches"]})"),
      result(R"("initialized_ack")"),
      result(R"("pong","now_unix_secs":7)"),
      result(R"("repo_opened","repo_id":"r","status":)" + kFullStatus),
      result(R"("repo_ensured","repo_id":"r","status":)" + kStatus + R"(,"indexed_docs":null)"),
      result(R"("repo_status","status":)" + kStatus),
      result(R"("task_started","task":)" + kTask),
      result(R"("task_status","task":)" + kTask),
      result(R"("task_cancelled","task_id":"t","accepted":true)"),
      result(R"("repo_base_snapshot_built","indexed_docs":7,"status":)" + kStatus),
      result(R"("repo_base_snapshot_rebuilt","indexed_docs":7,"status":)" + kStatus),
      result(R"("search_completed",)" + found + R"(,"results":{)" + kCounts +
             R"(,"matched_paths":["a"],"line_matches":[{"path":"a","line_number":1}],)"
             R"("file_counts":[{"path":"a","matched_lines":1}],)"
             R"("file_match_counts":[{"path":"a","matched_occurrences":2}]})"),
      result(R"("search_grouped_line_matches_completed",)" + found + R"(,"results":{)" + kCounts +
             R"(,"limit_reached":true,"summary":)" + summary + R"(,"files":)" + files + "}"),
      result(R"("search_line_matches_compact_completed","r":{"c":3,"s":1,"b":120,"l":2,"o":2,)"
             R"("t":false,"u":)" +
             summary + R"(,"f":)" + files + "}"),
      result(R"("glob_completed","repo_id":"r","status":)" + kStatus + R"(,"paths":["é"])"),
      result(R"("repo_closed","repo_id":"r")"),
      result(R"("shutdown_ack")"),
      result(R"("exit_ack")"),
      R"({"jsonrpc":"2.0","method":"$/progress","params":{"task_id":"t","workspace_id":"r",)"
      R"("kind":"compact_base_deltas","phase":"writing","message":"m","processed":1,"total":null}})",
      R"({"jsonrpc":"2.0","method":"workspace/statusChanged","params":{"workspace_id":"r",)"
      R"("status":)" +
          kStatus + "}}",
      R"({"jsonrpc":"2.0","method":"task/finished","params":{"task":)" + kTask + "}}",
  };
  for (const std::string& message : messages) EXPECT_EQ(passed_on(message), message);
}

TEST(ServerMessage, ReadsMoreThanWeWrite) {
  struct Case {
    std::string text;
    std::string written;
  };
  // Left open after "r":, so that each case can give the results either as an object or as an
  // array.
  const std::string compact = R"({"result":{"kind":"search_line_matches_compact_completed","r":)";
  // The defaults written for the three members that the compact input leaves out, with the brace
  // that closes "r".
  const std::string none = R"("t":false,"u":{"files_with_matches":0,"top_files":[]},"f":[]})";
  // The first case has "kind" behind the other members and an unknown "x" among them, which is
  // skipped. The array form is read by position: 3, 1, 120, 2, 2 become c, s, b, l and o, and the
  // three optional members behind them may be missing. The last case is a notification that also
  // carries an id and a null result; both are dropped in writing.
  const std::vector<Case> cases = {
      {R"({"result":{"status":)" + kLeastStatus + R"(,"x":[],"kind":"repo_status"},"id":1})",
       result(R"("repo_status","status":)" + kStatus)},
      {compact + R"({"c":3,"s":1,"b":120,"l":2,"o":2,"cc":1}},"id":1})",
       result(R"("search_line_matches_compact_completed","r":{"c":3,"s":1,"b":120,"l":2,"o":2,)" +
              none)},
      {compact + R"([3,1,120,2,2]},"id":1})",
       result(R"("search_line_matches_compact_completed","r":{"c":3,"s":1,"b":120,"l":2,"o":2,)" +
              none)},
      {R"({"id":7,"params":{"task":)" + kTask + R"(},"result":null,"method":"task/finished"})",
       R"({"jsonrpc":"2.0","method":"task/finished","params":{"task":)" + kTask + "}}"},
  };
  for (const auto& [text, written] : cases) EXPECT_EQ(passed_on(text), written) << text;
}

TEST(Response, SaysWhatIsWrong) {
  struct Case {
    std::string text;
    std::string fault;
  };
  const std::string compact = R"("search_line_matches_compact_completed","r":)";
  // Holds the five required numbers and stops before the value of "f", so those cases can only
  // fail on the list of files.
  const std::string counts = R"({"c":3,"s":1,"b":120,"l":2,"o":2,"f":)";
  std::string deep = kStatus;
  // The text searched for is eight characters long with the digit last, hence the offset of 7.
  // Replacing that one digit gives 4294967296, one more than 32 bits can hold.
  deep.replace(deep.find(R"(depth":0)") + 7, 1, "4294967296");
  // Unknown members are refused in the envelope but not inside a result: the stray repo_id goes
  // unmentioned and the missing indexed_docs is told instead. A number written as 1.0 does not
  // pass for an integer, though its value is whole. An array of three numbers is too short because
  // five are required, even though the message speaks of all 8 elements. A file entry must have
  // exactly two parts: one is an invalid length, and a third counts as trailing characters.
  const std::vector<Case> cases = {
      {"[]", "invalid type: sequence, expected struct ResponseEnvelope"},
      {R"({"jsonrpc":"2.0","method":"x"})",
       "unknown field `method`, expected one of `jsonrpc`, `id`, `result`, `error`"},
      {R"({"error":{"message":"m"}})", "missing field `code`"},
      {R"({"result":{"now_unix_secs":1}})", "missing field `kind`"},
      {result(R"("pong","kind":"pong")"), "duplicate field `kind`"},
      {result(R"("pong","now_unix_secs":1.0)"), "invalid type: floating point `1.0`, expected u64"},
      {result(R"("repo_base_snapshot_built","repo_id":"r")"), "missing field `indexed_docs`"},
      {result(R"("repo_status","status":)" + deep),
       "invalid value: integer `4294967296`, expected u32"},
      {result(R"("repo_status","status":{"snapshot_key":null,"snapshot_key":"k"})"),
       "duplicate field `snapshot_key`"},
      {result(compact + R"({"s":1,"b":1,"l":1,"o":1})"), "missing field `c`"},
      {result(compact + "[1,2,3]"),
       "invalid length 3, expected struct CompactLineMatchResults with 8 elements"},
      {result(compact + counts + R"([["a"]]})"), "invalid length 1, expected a tuple of size 2"},
      {result(compact + counts + R"([{"path":"a"}]})"),
       "invalid type: map, expected a tuple of size 2"},
      {result(compact + counts + R"([["a",[1],2]]})"), "trailing characters"},
  };
  for (const auto& [text, fault] : cases) {
    const std::string said = failure_of([&] { read_response(text); });
    // The position is cut off here as well, so the cases state just the fault.
    EXPECT_EQ(said.substr(0, said.find(" at line 1 column ")),
              "protocol error: failed to decode response: " + fault)
        << text;
  }
}

TEST(Response, GivesItsResultToTheRequestOfItsId) {
  struct Case {
    ResponseEnvelope response;
    // Empty when result_of is expected to succeed.
    std::string fault;
  };
  const Response pong = response::Pong{7};
  // The request id is 7 in each case. The fifth response has both a result and an error, and the
  // error wins. The sixth has a message that already begins with "protocol error: ", which must
  // not be put in front twice. The error code does not show up in what is thrown.
  const std::vector<Case> cases = {
      {ResponseEnvelope::success(7, pong), ""},
      {ResponseEnvelope::success(6, pong),
       "protocol error: daemon response id mismatch: expected 7, got Some(6)"},
      {ResponseEnvelope::success({}, pong),
       "protocol error: daemon response id mismatch: expected 7, got None"},
      {{.jsonrpc = "1.0", .id = 7, .result = pong},
       "protocol error: unsupported daemon jsonrpc version: 1.0"},
      {{.id = 7, .result = pong, .error = ErrorResponse{-32001, "no such thing"}},
       "protocol error: no such thing"},
      {{.id = 7, .error = ErrorResponse{-32001, "protocol error: unknown repo_id: r"}},
       "protocol error: unknown repo_id: r"},
      {{.id = 7}, "protocol error: daemon response missing result"},
  };
  for (const auto& [response, fault] : cases) {
    EXPECT_EQ(failure_of([&] { result_of(response, 7); }), fault);
  }
  // The kind moves in front as a readable name and is gone from the members. These come out as
  // "accepted" before "task_id", which is not the order in which the type lists its fields.
  EXPECT_EQ(describe(response::TaskCancelled{"t", true}),
            R"(TaskCancelled {"accepted":true,"task_id":"t"})");
}

}  // namespace
}  // namespace brask::search::protocol
