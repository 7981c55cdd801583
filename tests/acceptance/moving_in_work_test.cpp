// What went on without an open window, and all else that isn't in a chat.
#include <gmock/gmock.h>

#include <string>

#include "base/text/fill_in.h"
#include "moving_in_fixture.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// A command, and what its answer has.
struct Asked {
  const char* command;
  Json params;
  // A piece of the answer's text. In the rows of work that goes on it is instead what the request
  // to the model must contain.
  const char* answer;
};

// First waits until the old work is shown as interrupted, then makes sure that it stays so, and
// only then tells two workers to go on.
TEST_F(MovingInTest, GoesOnWithOldWorkWhenTheUserSaysSo) {
  const Asked interrupted[] = {
      {"brask_super_agent_list_missions",
       {},
       R"("status":"interrupted","summary":"","title":"Mow)"},
      {"brask_super_agent_overview", {}, "5 interrupted worker(s) preserved for recovery"},
      {"brask_item_get", {{"itemId", "i1"}}, R"("status":"interrupted","target":"r1")"},
      {"list_cron_jobs", {}, R"("lastRunStatus":"cancelled")"},
  };
  for (const Asked& it : interrupted) {
    // Asks anew at each call, since the state may change while the test waits.
    const auto answer = [&] { return ask(it.command, it.params); };
    // The daemon may answer before it has looked after everything that was left. This tries up to
    // 300 times with 100 ms between, so about 30 seconds at most, and stops as soon as the text is
    // there.
    for (int again = 0; again < 300 && answer().find(it.answer) == std::string::npos; ++again) {
      sleep_for(std::chrono::milliseconds(100));
    }
    // Asks once more, so that a failure shows what the daemon says at the end of the wait.
    EXPECT_THAT(answer(), HasSubstr(it.answer)) << it.command;
  }
  // What could begin would do so as soon as the daemon has looked after what was left.
  sleep_for(std::chrono::seconds(3));
  EXPECT_EQ(model.requests(), 0U);

  const Asked goes_on[] = {
      {"brask_worker_send", {{"workerId", "k1"}, {"content", "Go on"}}, "Paint the fence"},
      {"brask_super_agent_resume_worker", {{"workerId", "r1"}}, "Mow the front"},
  };
  for (const Asked& it : goes_on) {
    // The reply has to be there before the command, which sets the worker going.
    model.reply(text({"Done."}));
    ask(it.command, it.params);
    // The command's own answer isn't looked at. What counts is that the model hears of the old
    // task, and as nothing had asked it before, the first request is that of worker k1.
    EXPECT_THAT(model.request().bytes, HasSubstr(it.answer)) << it.command;
  }
}

TEST_F(MovingInTest, ShowsAndChangesWhatWasLeft) {
  const Json edits = {
      {"sessionId", "old"}, {"workspaceId", "w1"}, {"workspacePath", project.string()}};
  // Works on a copy of the common parameters, so the rows don't affect each other. The path may be
  // relative, as for fence.txt, or absolute, as for shed.txt.
  const auto of_file = [&](const std::string& path) {
    Json file = edits;
    file.set("filePath", path);
    return file;
  };
  const Json clock = {{"sparkId", "clock"}}, notes = {{"sparkId", "notes"}};
  // The rows run from top to bottom on one daemon, and some need those before them. The list of
  // operations is empty only after one file was rejected and the other accepted, the host is
  // "Desk" until it is configured as "Table", and the notes are old again only after the rollback.
  const Asked all[] = {
      {"brask_item_comment",
       {{"itemId", "i2"}, {"questionId", "q1"}, {"body", "green"}},
       R"("answered":true)"},
      {"brask_item_done", {{"itemId", "i3"}}, R"("status":"done")"},

      {"get_session_token_usage", {{"sessionId", "old"}}, R"("totalTokens":3333)"},
      {"get_session_token_usage", {{"sessionId", "forgotten"}}, R"("totalTokens":0)"},

      {"get_file_diff", of_file("fence.txt"), R"("original_content":"Wood\n")"},
      {"reject_file", of_file("fence.txt"), "rejected"},
      {"accept_file", of_file(project / "shed.txt"), "accepted"},
      {"get_session_operations", edits, "[]"},

      {"update_cron_job", {{"jobId", "cron_off"}, {"name", "Silent"}}, R"("enabled":false)"},
      {"brask_automations_set_enabled", {{"id", "auto_pull"}, {"enabled", false}}, "check_suite"},
      {"brask_automations_runs", {{"id", "auto_hook"}}, "Nobody was there"},

      {"brask_spark_get", clock, "p { color: red }"},
      {"brask_spark_db_query", {{"sparkId", "clock"}, {"sql", "SELECT * FROM alarms"}}, "Wake up"},
      {"brask_spark_storage", {{"sparkId", "clock"}, {"op", "get"}, {"key", "zone"}}, "Berlin"},
      {"brask_spark_schedule_cancel", {{"sparkId", "clock"}, {"jobId", "paused"}}, "true"},
      {"brask_spark_update", {{"sparkId", "clock"}, {"name", "Big clock"}}, "Big clock"},
      {"brask_spark_draft", {{"op", "get"}, {"sparkId", "notes"}, {"draftId", "d1"}}, "Better"},
      {"brask_spark_snapshot_rollback",
       {{"sparkId", "notes"}, {"versionId", "v1-0c3e9a7f"}},
       "safetyVersionId"},
      {"brask_spark_get", notes, "Old notes"},

      {"mobile_gateway_status", {}, R"("hostName":"Desk")"},
      {"mobile_gateway_configure", {{"hostName", "Table"}}, R"("lanPort":18999)"},
      {"mobile_gateway_revoke_device",
       {{"clientId", "iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w"}},
       R"("revoked":true)"},
      {"collab_get_room", {{"roomId", "room_garden"}}, "What grows?"},
      {"collab_list_tavel_endpoints", {}, R"("bearerToken":"in-plain-words")"},
      {"collab_rename_room", {{"roomId", "room_garden"}, {"name", "Park"}}, "Park"},

      {"dispatch_status", {{"jobId", "job-here"}}, R"("state":"failed")"},
      {"dispatch_load_transcript", {{"jobId", "job-there"}}, "One, two"},
      {"desktop_card_set_checklist_item",
       {{"id", "card1"}, {"itemId", "milk"}, {"done", true}},
       R"("done":true)"},
      {"fingerprint_browser_upsert_profile", {{"id", "shop"}, {"name", "Shops"}}, R"("seed":42)"},
      {"brask_voice_vocab_add", {{"entries", JsonArray{{{"term", "Quarrix"}}}}}, "brusk"},
  };
  for (const Asked& it : all) {
    EXPECT_THAT(ask(it.command, it.params), HasSubstr(it.answer)) << it.command;
  }
  // The answers alone don't show what became of the files. The rejected one has its original
  // content again, and the accepted one keeps what it had.
  EXPECT_EQ(read_file(project / "fence.txt"), "Wood\n");
  EXPECT_EQ(read_file(project / "shed.txt"), "Shed\n");
  EXPECT_EQ(model.requests(), 0U);

  // An earlier version may go on with that.
  const auto file = [&](const char* name) { return write_json(saved(data / name)); };
  // The text is parsed and written again before the search, so blanks and line breaks in the file
  // don't matter. Here the name keeps its underscore, while the next file must have camel case.
  EXPECT_THAT(file("data/sparks/clock/schedules.json"), HasSubstr(R"("every_secs":86400)"));
  // The new name comes from the configure row above. The other spelling must be gone, or the file
  // would hold two names for one setting.
  EXPECT_THAT(file("mobile_gateway/config.json"),
              AllOf(HasSubstr(R"("hostName":"Table")"), Not(HasSubstr("host_name"))));
}

// The first takes all steps from there to here, and the others had tables that were new then.
TEST_F(MovingInTest, ReadsTheDatabasesOfEarlierVersions) {
  // Makes a database anew as the given version would have left it. The daemon must not be running,
  // as its files are removed. Unlike the fixture's function of this name, it leaves placeholders
  // in the text as they are.
  const auto bring = [&](const std::string& name, int version) {
    std::string text = read_file(earlier_data / "data/data" / (name + ".sql")).value();
    const std::string end = fill_in("PRAGMA user_version = {};", version);
    // A script without that line runs whole, which is what a database needs whose own versions end
    // earlier.
    if (const auto at = text.find(end); at != text.npos) text.resize(at + end.size());
    // SQLite keeps its write-ahead log in files beside the database. Left behind, they would
    // belong to the old database and not to the new one. Removing a file that isn't there is no
    // error.
    for (const char* part : {"", "-wal", "-shm"}) {
      std::filesystem::remove(data / "data" / (name + part));
    }
    Database(data / "data" / name).run_script(text);
  };
  for (const int version : {1, 4, 7}) {
    // Ends the daemon before its databases are replaced. start() then makes a new one, which meets
    // them as at a first start.
    daemon.reset();
    bring("brask_items.db", version);
    bring("brask_super_agent.db", version);
    start();
    EXPECT_THAT(ask("brask_super_agent_list_missions"), HasSubstr("Mow the lawn")) << version;
    EXPECT_THAT(ask("brask_super_agent_list_workers"), HasSubstr("Mow the front")) << version;
    EXPECT_THAT(ask("brask_item_get", {{"itemId", "i1"}}), HasSubstr("It is green")) << version;
  }
}

}  // namespace
}  // namespace brask
