/*
 * Runs whole command lines in-process and checks both what goes to the daemon and what gets
 * printed. For the daemon commands, ask() starts a scripted server, points --addr at it and
 * returns the request it received with the printed text, so no real daemon is involved. The build
 * test at the end works differently: it uses a managed repository on disk, lets the build command
 * index it, and then searches the resulting index with the engine commands.
 */
#include "search/commands/daemon_commands.h"

#include <gmock/gmock.h>

#include <utility>

#include "base/failure_of.h"
#include "base/json/json.h"
#include "search/client/managed_repository.h"
#include "search/client/scripted_server.h"
#include "search/commands/build_command.h"
#include "search/commands/engine_commands.h"

namespace brask::search {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

using Arguments = std::vector<std::string_view>;

// What the program prints.
std::string run(const Arguments& arguments) {
  // The same nesting as on a real command line, so the tests also cover the way from a name to its
  // function.
  const Command root{.name = "quarrix",
                     .commands = {build_command(), engine_commands(), daemon_commands()}};
  testing::internal::CaptureStdout();
  // A failing command throws out of run_command. The capture must be ended before the exception
  // goes on, because GoogleTest allows only one capture of standard output at a time and the next
  // run() starts another.
  try {
    EXPECT_EQ(run_command(root, "", arguments), 0);
  } catch (...) {
    testing::internal::GetCapturedStdout();
    throw;
  }
  return testing::internal::GetCapturedStdout();
}

// The same with "daemon" before it, and a server that answers so.
struct Exchange {
  std::string request, printed;
};
// The result is pasted into the reply as text and need not be a single value: null,"error":{...}
// adds an error field beside it. The id is fixed at 1, the id that the requests below are seen to
// carry.
Exchange ask(Arguments arguments, const std::string& result = R"({"kind":"shutdown_ack"})") {
  const ScriptedServer server([&](const std::string&, int) {
    return R"({"jsonrpc":"2.0","id":1,"result":)" + result + "}";
  });
  // Must be a named variable, as the arguments hold only views of it until run() is done.
  const std::string address = server.address();
  arguments.insert(arguments.begin(), "daemon");
  // Can go at the end because options may follow values, but a test that passes "--" would turn
  // these two into values.
  arguments.insert(arguments.end(), {"--addr", address});
  const std::string printed = run(arguments);
  // at() throws if the command never sent anything, so such a test fails instead of comparing
  // rubbish.
  return {server.requests().at(0), printed};
}

TEST(DaemonCommands, SendWhatTheirOptionsSay) {
  // What is sent when only --repo is given. It also checks the casts in OpenArgs::params(): the
  // default word ignore has to arrive as respect_ignore, and sparse-ngram as sparse_ngram. The
  // closing braces end refresh and the params object.
  const std::string open =
      R"({"repo_path":"r","storage_root":null,"config":{"tokenizer":"sparse_ngram",)"
      R"("corpus_mode":"respect_ignore","include_hidden":false,"max_file_size":8388608,)"
      R"("min_sparse_len":3,"max_sparse_len":8},"refresh":{"base_delta_max_segments":8,)"
      R"("base_delta_max_delete_segments":8,"base_delta_max_bytes_ratio":0.1,)"
      R"("base_head_cache_entries":4,"overlay_auto_checkpoint_max_uncommitted_ops":256,)"
      R"("overlay_merge_min_delay_ms":2000,"overlay_merge_retry_delay_ms":10000}})";
  // Starts in the middle of an object, since each use puts the repo_id before it. The glob a,b
  // stays in one piece, and -c is accepted as a glob because its value follows '='.
  const std::string scope =
      R"("scope":{"roots":["src"],"globs":["a,b","-c"],"iglobs":["d"],"type_add":["e:*.e"],)"
      R"("type_clear":["f"],"types":["g"],"type_not":["h"]}})";
  // Each row has the arguments after "daemon", the method expected and its params as text.
  for (const auto& [arguments, method, params] :
       std::vector<std::tuple<Arguments, std::string, std::string>>{
           {{"open", "--repo", "r"}, "open_repo", open},
           {{"ensure", "--repo", "r"}, "ensure_repo", open},
           {{"refresh", "--repo-id", "r"}, "refresh_repo", R"({"repo_id":"r","force":false})"},
           {{"refresh", "--repo-id", "r", "--force"},
            "refresh_repo",
            R"({"repo_id":"r","force":true})"},
           {{"status", "--repo-id", "r"}, "get_repo_status", R"({"repo_id":"r"})"},
           {{"build", "--repo-id", "r"}, "build_base_snapshot", R"({"repo_id":"r"})"},
           {{"rebuild", "--repo-id", "r"}, "rebuild_base_snapshot", R"({"repo_id":"r"})"},
           {{"close", "--repo-id", "r"}, "close_repo", R"({"repo_id":"r"})"},
           {{"glob", "--repo-id", "r", "src", "-ga,b", "--glob=-c", "--iglob", "d", "--type-add",
             "e:*.e", "--type-clear", "f", "-t", "g", "-T", "h"},
            "glob",
            R"({"repo_id":"r",)" + scope},
       }) {
    // Compares the exact text, so the order of the fields and the absence of spaces count too.
    EXPECT_EQ(ask(arguments).request,
              R"({"jsonrpc":"2.0","id":1,"method":")" + method + R"(","params":)" + params + "}");
  }
  // Has no params field at all, not even an empty one, which is why it doesn't fit into the table.
  const Exchange shutdown = ask({"shutdown"});
  EXPECT_EQ(shutdown.request, R"({"jsonrpc":"2.0","id":1,"method":"shutdown"})");
  EXPECT_EQ(shutdown.printed, "{\"kind\":\"shutdown_ack\"}\n");
}

TEST(DaemonCommands, MakeOneQueryOfAllPatterns) {
  // The query for the plain pattern foo. Each row below names only the fields that its arguments
  // change, so every row also checks that the other fields stay as they are.
  const Json usual = parse_json(
      R"({"pattern":"foo","patterns":["foo"],"case_insensitive":false,"multiline":false,)"
      R"("dot_matches_new_line":false,"fixed_strings":false,"word_regexp":false,)"
      R"("line_regexp":false,"top_k_tokens":6,"max_count":null,"global_max_results":null,)"
      R"("search_mode":"line_matches"})");
  // With -F each pattern is escaped before the joining, so the '|' between them keeps its meaning:
  // an empty text and x+ become (?:|x\+). The patterns field still has the texts as typed. -m0
  // must arrive as 0 and not as null, which stands for no limit given.
  for (const auto& [more, changes] : std::vector<std::pair<Arguments, JsonObject>>{
           {{"foo"}, {}},
           {{"foo", "-e", "-b"}, {{"pattern", "(?:foo|-b)"}, {"patterns", JsonArray{"foo", "-b"}}}},
           {{"-F", "a.b"},
            {{"pattern", R"(a\.b)"}, {"patterns", JsonArray{"a.b"}}, {"fixed_strings", true}}},
           {{"-F", "", "--regexp=x+"},
            {{"pattern", R"((?:|x\+))"},
             {"patterns", JsonArray{"", "x+"}},
             {"fixed_strings", true}}},
           {{"foo", "-iUwx", "--multiline-dotall", "-m0"},
            {{"case_insensitive", true},
             {"multiline", true},
             {"word_regexp", true},
             {"line_regexp", true},
             {"dot_matches_new_line", true},
             {"max_count", 0}}},
           {{"foo", "-c"}, {{"search_mode", "count_only"}}},
           {{"foo", "-c", "--count-matches"}, {{"search_mode", "count_matches"}}},
       }) {
    Arguments arguments = {"search", "--repo-id", "r"};
    arguments.insert(arguments.end(), more.begin(), more.end());
    // A fresh copy for each row, so that changes don't add up.
    Json expected = usual;
    for (const auto& [name, value] : changes) expected.set(std::string_view(name), value);
    // The reply reports nothing found, which lets the command finish for line and count searches
    // alike; only the request matters here.
    const Json request =
        parse_json(ask(arguments, R"({"r":{"c":0,"s":0,"b":0,"l":0,"o":0}})").request);
    EXPECT_EQ(request["params"]["query"], expected);
    // The method follows from the mode: line matches use the compact request, both ways of
    // counting the general one.
    EXPECT_EQ(request["method"],
              Json(expected["search_mode"] == Json("line_matches") ? "search/line_matches_compact"
                                                                   : "search"));
  }
}

TEST(DaemonCommands, PrintMatchingLines) {
  const Arguments search = {"search", "--repo-id", "r", "foo"};
  // A line is printed for each number in a file's list, so src/a.rs gives two and b, with an empty
  // list, none.
  EXPECT_EQ(
      ask(search,
          R"({"kind":"any","r":{"c":2,"s":2,"b":0,"l":2,"o":2,"f":[["src/a.rs",[3,17]],["b",[]]]}})")
          .printed,
      "src/a.rs:3\nsrc/a.rs:17\n");
  // Covers an error with and without the prefix, which must not appear twice, then a missing
  // result and one of the wrong type.
  for (const auto& [result, why] : std::vector<std::pair<std::string, std::string>>{
           {R"(null,"error":{"code":1,"message":"no"})", "protocol error: no"},
           {R"(null,"error":{"code":1,"message":"protocol error: no"})", "protocol error: no"},
           {"null", "protocol error: compact line-match response missing result"},
           {"1", "protocol error: failed to decode compact line-match response: "},
       }) {
    // Only the start is compared, because the last message goes on with details of the decoding.
    EXPECT_THAT(failure_of([&] { ask(search, result); }), StartsWith(why));
  }
  // Counts come as they are, but an error is one.
  const Arguments count = {"search", "--repo-id", "r", "foo", "--count"};
  // The odd spaces survive, which shows that the reply is printed as received and not written anew
  // from parsed values.
  EXPECT_EQ(ask(count, R"( {"any" : 1})").printed,
            R"({"jsonrpc":"2.0","id":1,"result": {"any" : 1}})"
            "\n");
  // The raw reply is still examined for an error before anything counts as success.
  EXPECT_EQ(failure_of([&] { ask(count, R"(null,"error":{"code":1,"message":"no"})"); }),
            "protocol error: no");
}

TEST(DaemonCommands, PrintAStatusForPeople) {
  // Left open on purpose: adding }} ends both the status and the result, and further fields can be
  // put in before that.
  const std::string status =
      R"({"kind":"repo_status","status":{"repo_id":"r","repo_path":"/r","storage_root":"/s",)"
      R"("base_snapshot_root":"/b","workspace_overlay_root":"/o","phase":"ready_dirty",)"
      R"("base_head_commit":"abc","dirty_files":{"modified":1,"deleted":2,"new":3},)"
      R"("last_rebuild_unix_secs":5,"probe_healthy":true)";
  const Arguments arguments = {"status", "--repo-id", "r"};
  const std::string plain = ask(arguments, status + "}}").printed;
  // Fields absent from the reply still get a line, with - for a missing text or number and false
  // for a missing flag. The phase is reworded, from ready_dirty to ReadyDirty.
  EXPECT_THAT(plain,
              AllOf(StartsWith("repo_id: r\nrepo_path: /r\n"),
                    HasSubstr("\nphase: ReadyDirty\nsnapshot_key: -\nbase_head_commit: abc\n"),
                    HasSubstr("\nbase_compaction_recommended: false\nlast_probe_unix_secs: -\n"
                              "last_rebuild_unix_secs: 5\n"
                              "dirty_files: modified=1 deleted=2 new=3\n"),
                    EndsWith("\nprobe_healthy: true\nlast_error: -\n")));
  // Starts with a comma because it continues the open status above.
  const std::string overlay =
      R"(,"last_maintenance_error":"full","overlay":{"base_manifest_id":"m","committed_seq_no":1,)"
      R"("last_seq_no":2,"uncommitted_ops":3,"pending_docs":4,"active_segments":5,)"
      R"("active_delete_segments":6,"merge_requested":true,"merge_running":false,)"
      R"("merge_attempts":7,"merge_completed":8,"merge_failed":9})";
  // The overlay comes last as an indented block of its own, with - for the merge error that the
  // reply lacks.
  EXPECT_THAT(ask(arguments, status + overlay + "}}").printed,
              AllOf(HasSubstr("\nlast_maintenance_error: full\nlast_probe_unix_secs: -\n"),
                    EndsWith("\noverlay:\n  committed_seq_no: 1\n  last_seq_no: 2\n"
                             "  uncommitted_ops: 3\n  pending_docs: 4\n  active_segments: 5\n"
                             "  active_delete_segments: 6\n  merge_requested: true\n"
                             "  merge_running: false\n  merge_attempts: 7\n  merge_completed: 8\n"
                             "  merge_failed: 9\n  last_merge_error: -\n")));
  // A reply of another kind is printed as JSON with kind first, although the server sent repo_id
  // first.
  EXPECT_EQ(ask(arguments, R"({"repo_id":"r","kind":"repo_closed"})").printed,
            "{\"kind\":\"repo_closed\",\"repo_id\":\"r\"}\n");
}

TEST(BuildCommand, MakesAnIndexThatAllCanSearch) {
  const ManagedRepository repository;
  // Both are kept as strings for the whole test, since the argument lists below only hold views of
  // them.
  const std::string repo = repository.path(),
                    index = repository / ".quarrix-index-engine/base-snapshot";
  // The port isn't known beforehand, so only the text around it is checked.
  EXPECT_THAT(run({"build", "--repo", repo}),
              AllOf(StartsWith("ensured repo via daemon at 127.0.0.1:"),
                    EndsWith(": built base snapshot with 2 docs\n")));
  // The second run finds the snapshot in place, so it gets no count of documents and prints the
  // other message.
  EXPECT_THAT(run({"build", "--repo", repo}), EndsWith(": base snapshot already available\n"));

  // Adds the repository and the index location to each engine command, so the calls below name
  // only what differs.
  const auto engine = [&](Arguments arguments) {
    arguments.insert(arguments.begin(), "engine");
    arguments.insert(arguments.end(), {"--repo", repo, "--index-root", index});
    return run(arguments);
  };
  // The commit counts, not what became of its files.
  repository.write("a.txt", "");
  const std::string found =
      "candidate_docs=1 searches_with_match=1 matched_lines=2 matched_occurrences=2\n";
  // The index narrows the two documents to one candidate. It still matches on two lines, though
  // a.txt is empty in the working directory by now.
  EXPECT_EQ(engine({"search", "alpha"}), found);
  // The second build above made no new generation.
  EXPECT_THAT(engine({"status"}), StartsWith("generation=1 "));
  // The engine commands may read this index, but a change to it is refused with a failure.
  EXPECT_THAT(failure_of([&] { engine({"vacuum"}); }),
              EndsWith("can only be changed by its daemon"));

  // With other terms the index can't say where to look, and the search looks everywhere.
  run({"build", "--repo", repo, "--tokenizer", "trigram", "--no-ignore"});
  // Both documents are candidates now, one more than before, while the matches stay the same: only
  // the work grows, not the result.
  EXPECT_EQ(engine({"search", "alpha"}),
            "candidate_docs=2 searches_with_match=1 matched_lines=2 matched_occurrences=2\n");
}

}  // namespace
}  // namespace brask::search
