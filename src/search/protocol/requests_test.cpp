/*
 * Tests the reading and writing of requests as JSON text. The first test sends text through
 * read_request and write_request and compares the outcome with a spelled-out canonical form, so it
 * pins defaults, member order and dropped members together. The second feeds in faulty text and
 * checks the wording of the failure, and for two inputs also its position. The last starts from an
 * envelope built in memory, since it checks a fault that arises in writing.
 */
#include "search/protocol/requests.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask::search::protocol {
namespace {

std::string again(const std::string& text) { return write_request(read_request(text)); }

// These members follow "pattern" in a written query. There are no braces around them, so the case
// that uses them opens the object with its own pattern and closes it again.
const std::string kQuery =
    R"("patterns":[],"case_insensitive":false,"multiline":false,"dot_matches_new_line":false,)"
    R"("fixed_strings":false,"word_regexp":false,"line_regexp":false,"top_k_tokens":6,)"
    R"("max_count":null,"global_max_results":null,"search_mode":"line_matches")";
// Unlike the query members, this is a whole object: a request that leaves the scope out is still
// written with one, holding seven empty lists.
const std::string kScope =
    R"({"roots":[],"globs":[],"iglobs":[],"type_add":[],"type_clear":[],"types":[],"type_not":[]})";
// Follows "tokenizer" inside a config, and like the query members has no braces of its own.
const std::string kConfig =
    R"("corpus_mode":"respect_ignore","include_hidden":false,"max_file_size":8388608,)"
    R"("min_sparse_len":3,"max_sparse_len":8)";
const std::string kRefresh =
    R"({"base_delta_max_segments":8,"base_delta_max_delete_segments":8,)"
    R"("base_delta_max_bytes_ratio":0.1,"base_head_cache_entries":4,)"
    R"("overlay_auto_checkpoint_max_uncommitted_ops":256,"overlay_merge_min_delay_ms":2000,)"
    R"("overlay_merge_retry_delay_ms":10000})";

TEST(Request, FillsInDefaultsAndWritesEveryMemberInOrder) {
  struct Case {
    std::string text;
    std::string written;
  };
  // The second case keeps the jsonrpc version it was given and only reorders. In the third, a null
  // id is left out, and a call without parameters ignores whatever params hold, even when they
  // appear twice. The fourth uses the largest 64-bit id, 18446744073709551615, which would lose
  // digits if it passed through a double. In the last, the tokenizer may arrive as an object with
  // one member, but is written as a plain word.
  const std::vector<Case> cases = {
      {R"( {"method":"ping"} )", R"({"jsonrpc":"2.0","method":"ping"})"},
      {R"({"params":{"repo_id":"r"},"method":"close_repo","id":7,"jsonrpc":"1.0"})",
       R"({"jsonrpc":"1.0","id":7,"method":"close_repo","params":{"repo_id":"r"}})"},
      {R"({"id":null,"method":"shutdown","params":42,"params":[],"extra":true})",
       R"({"jsonrpc":"2.0","method":"shutdown"})"},
      {R"({"id":18446744073709551615,"method":"initialize","params":{}})",
       R"({"jsonrpc":"2.0","id":18446744073709551615,"method":"initialize","params":)"
       R"({"client_info":null,"capabilities":{"progress":false,"status_notifications":false,)"
       R"("task_notifications":false}}})"},
      {R"({"method":"search","params":{"repo_id":"r","query":{"pattern":"foo"}}})",
       R"({"jsonrpc":"2.0","method":"search","params":{"repo_id":"r","query":{"pattern":"foo",)" +
           kQuery + R"(},"scope":)" + kScope + "}}"},
      {R"({"method":"ensure_repo","params":{"config":{"tokenizer":{"trigram":{}}},)"
       R"("repo_path":"/w"}})",
       R"({"jsonrpc":"2.0","method":"ensure_repo","params":{"repo_path":"/w",)"
       R"("storage_root":null,"config":{"tokenizer":"trigram",)" +
           kConfig + R"(},"refresh":)" + kRefresh + "}}"},
  };
  for (const auto& [text, written] : cases) EXPECT_EQ(again(text), written) << text;
}

TEST(Request, SaysWhatIsWrong) {
  struct Case {
    std::string text;
    std::string fault;
  };
  // Ends just before the value of the query, so each case adds that value and closes both params
  // and envelope.
  const std::string search = R"({"method":"search","params":{"repo_id":"r","query":)";
  // Ends after a comma, ready for one more member such as "config" or "refresh".
  const std::string open = R"({"method":"open_repo","params":{"repo_path":"/w",)";
  // Null is not the same as absent here: a null id still counts as the first of two, and a null
  // config is refused although the member may be left out. The task/status cases show the order of
  // checks when params come before the method: a fault in the first params is told before the
  // duplicate, which is reported only when the first were good.
  const std::vector<Case> cases = {
      {"null", "invalid type: null, expected struct RequestEnvelope"},
      {"[]", "invalid type: sequence, expected struct RequestEnvelope"},
      {R"({"method":"ping"} {})", "trailing characters"},
      {R"({"method":"ping","jsonrpc":null})", "invalid type: null, expected a string"},
      {R"({"method":"ping","id":-1})", "invalid value: integer `-1`, expected u64"},
      {R"({"method":"ping","id":null,"id":3})", "duplicate field `id`"},
      {R"({"method":"ping","method":"ping"})", "duplicate field `method`"},
      {R"({"method":null})", "invalid type: null, expected variant identifier"},
      {R"({"method":"Ping"})",
       "unknown variant `Ping`, expected one of `initialize`, `initialized`, `ping`, "
       "`base_snapshot/build`, `base_snapshot/rebuild`, `task/status`, `task/cancel`, "
       "`open_repo`, `ensure_repo`, `get_repo_status`, `refresh_repo`, `build_base_snapshot`, "
       "`rebuild_base_snapshot`, `search`, `search/grouped_line_matches`, "
       "`search/line_matches_compact`, `glob`, `close_repo`, `shutdown`, `exit`"},
      {R"({"method":"glob"})", "missing field `params`"},
      {R"({"method":"glob","params":null})", "invalid type: null, expected struct GlobParams"},
      {R"({"params":{},"method":"task/status","params":{}})", "missing field `task_id`"},
      {R"({"params":{"task_id":"a"},"method":"task/status","params":{}})",
       "duplicate field `params`"},
      // What comes first is told first, whatever else is missing.
      {R"({"method":"search","params":{"query":{"pattern":"x"},"repo_id":5}})",
       "invalid type: integer `5`, expected a string"},
      {search + R"({"patterns":["a"]}}})", "missing field `pattern`"},
      {search + R"({"pattern":"a","max_count":-1}}})",
       "invalid value: integer `-1`, expected usize"},
      {search + R"({"pattern":"a","pattern":"b"}}})", "duplicate field `pattern`"},
      {search + R"({"pattern":"a","search_mode":"count"}}})",
       "unknown variant `count`, expected one of `files_with_matches`, `line_matches`, "
       "`count_only`, `count_matches`"},
      {search + R"({"pattern":"a"},"scope":{"roots":[1]}}})",
       "invalid type: integer `1`, expected path string"},
      {open + R"("config":null}})", "invalid type: null, expected struct RepoConfig"},
      {open + R"("config":{"max_file_size":1.5}}})",
       "invalid type: floating point `1.5`, expected u64"},
      {open + R"("refresh":{"base_head_cache_entries":null}}})",
       "invalid type: null, expected usize"},
  };
  for (const auto& [text, fault] : cases) {
    const std::string said = failure_of([&] { read_request(text); });
    // Cuts off the position, so that the cases need no column numbers. Text without a position is
    // compared whole, because find then gives npos.
    EXPECT_EQ(said.substr(0, said.find(" at line 1 column ")),
              "protocol error: invalid daemon request: " + fault)
        << text;
  }
  // What is wrong with the call is placed at the closing brace.
  EXPECT_TRUE(failure_of([] {
                // The unknown name ends at column 16, but the fault is placed at the brace in
                // column 17.
                read_request(R"({"method":"nope"})");
              }).ends_with("`exit` at line 1 column 17"));
  // Columns start again at 1 after the line break: "id" with its quotes takes 1 to 4, the colon 5,
  // the number 6 and the brace 7. The spaces behind the brace do not move the position.
  EXPECT_EQ(failure_of([] { read_request("{\"params\":{},\n\"id\":1}  "); }),
            "protocol error: invalid daemon request: missing field `method` at line 2 column 7");
}

TEST(Request, IsNotWrittenWithHalfAPath) {
  // The byte E9 opens a three-byte sequence in UTF-8, and nothing follows it, so the second root
  // is invalid. The good root before it does not help: the whole write fails.
  const RequestEnvelope envelope{
      .request = request::Glob{{.repo_id = "r", .scope = {.roots = {"src", "caf\xE9"}}}}};
  EXPECT_EQ(failure_of([&] { write_request(envelope); }),
            "protocol error: failed to encode request: path contains invalid UTF-8 characters");
}

}  // namespace
}  // namespace brask::search::protocol
