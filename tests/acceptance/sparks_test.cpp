// Mini apps: made, changed and used as the application does it, with the system's real Node.
#include <gmock/gmock.h>
#include <signal.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/process/process_group.h"
#include "chat_fixture.h"
#include "running_daemon.h"

namespace brask {
namespace {

using testing::HasSubstr;

// Keeps the data directory apart from the daemon, so that a test can kill the daemon and start()
// another on the same files. Tests use result() where a call should succeed, and fault() where
// they want to know why it was refused.
class SparksTest : public testing::Test {
 protected:
  // emplace() first destroys the daemon that was there, which kills its process group, and then
  // starts the new one.
  void start() {
    daemon.emplace(std::map<std::string, std::string>{{"BRASK_DATA_DIR", files / "data"}});
  }
  SparksTest() { start(); }
  Json result(const std::string& method, const Json& params) {
    return daemon->result(method, params);
  }
  // Gives "" when there is no error message, so a call that unexpectedly succeeds fails the
  // comparison with the expected text.
  std::string fault(const std::string& method, const Json& params) {
    const Json answer = daemon->answer(daemon->call(method, params));
    return std::string(answer["error"]["message"].text().value_or(""));
  }
  // Uses the fixed id that call() asks for. Without a second argument the Spark has no
  // permissions.
  Json create(std::string_view worker, Json permissions = JsonObject()) {
    return result("brask_spark_create", {{"name", "Counter"},
                                         {"id", "counter"},
                                         {"source", {{"html", "<p>hi</p>"}, {"workerJs", worker}}},
                                         {"permissions", std::move(permissions)}});
  }
  Json call(const char* method) {
    return result("brask_spark_worker_call", {{"appId", "counter"}, {"method", method}});
  }

  // Declared before `daemon` and so destroyed after it: the daemon has been killed by the time its
  // files are removed.
  const TemporaryDirectory files;
  std::optional<RunningDaemon> daemon;
};

// `n` lives only in the worker's memory, so the number shows whether the same process still
// answers: 2 after 1 means it does, and 1 again means a new one.
constexpr std::string_view kCounter =
    "let n = 0; module.exports = {next: () => ++n, pid: () => process.pid};";

TEST_F(SparksTest, AWorkerAnswersItsPage) {
  create(kCounter);
  EXPECT_EQ(call("next"), Json(1));
  EXPECT_EQ(call("next"), Json(2));
  // Asked while the daemon still runs, since the worker can be reached only through it.
  const auto worker = static_cast<pid_t>(*call("pid").integer());
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  // SIGKILL leaves the daemon no time to stop its worker, so the worker has to end by other means.
  // It isn't our child and can't be waited for, hence the polling, for at most 50 seconds.
  for (const Deadline end = after(std::chrono::seconds(50)); is_alive(worker);) {
    ASSERT_LT(Clock::now(), end) << "nobody would ever end it";
    sleep_for(std::chrono::milliseconds(10));
  }
  start();
  EXPECT_EQ(call("next"), Json(1));
}

// Each window has a daemon, and a worker keeps in memory what it has read.
TEST_F(SparksTest, WhatTheUserEntersInTwoWindowsStays) {
  // The script reads `list` once, when it loads, and writes the whole of it at each change. Two
  // workers side by side would therefore write over each other's entries. `slow` tells that it has
  // begun before it pauses for 300 ms, which gives the test a moment in which the save is surely
  // unfinished.
  create(R"(
    const fs = require('fs');
    const list = fs.existsSync('list') ? JSON.parse(fs.readFileSync('list')) : [];
    exports.add = ({x}) => { list.push(x); fs.writeFileSync('list', JSON.stringify(list)); };
    exports.slow = async (params) => {
      rpcEmit('begun');
      await new Promise((resolve) => setTimeout(resolve, 300));
      exports.add(params);
      return 'saved';
    };)");
  // A second daemon on the same data, as for a second window.
  RunningDaemon other({{"BRASK_DATA_DIR", files / "data"}});
  const auto request = [](const char* method, const char* x) -> Json {
    return {{"appId", "counter"}, {"method", method}, {"params", {{"x", x}}}};
  };
  result("brask_spark_worker_call", request("add", "eggs"));
  other.result("brask_spark_worker_call", request("add", "milk"));
  result("brask_spark_worker_call", request("add", "tea"));
  // The first ends while the worker saves something for the second.
  const std::string saving = other.call("brask_spark_worker_call", request("slow", "jam"));
  // The event reaches the first daemon though the second made the call. The worker is now in its
  // pause, so closing the input comes in the middle of the save.
  EXPECT_EQ(daemon->event("spark://worker-event:counter")["event"], Json("begun"));
  daemon->close_input();
  EXPECT_EQ(other.answer(saving)["result"], Json("saved"));
  // Closed input is the orderly way to end, so the status must be success, which a kill wouldn't
  // give.
  EXPECT_TRUE(daemon->wait().success());
  other.result("brask_spark_worker_call", request("add", "salt"));
  EXPECT_EQ(read_file(files / "data/data/sparks/counter/list"),
            R"(["eggs","milk","tea","jam","salt"])");
}

TEST_F(SparksTest, AnEditCanBeTakenBack) {
  create(kCounter);
  result("brask_spark_update",
         {{"sparkId", "counter"}, {"source", {{"worker_js", "exports.next = () => 'new'"}}}});
  EXPECT_EQ(call("next"), Json("new"));
  const Json manage = {{"sparkId", "counter"}, {"op", "versions"}};
  EXPECT_EQ(result("brask_spark_manage", manage), Json(JsonArray{1, 2}));
  // Going back makes a new version and doesn't drop the later one: with 1 and 2 there, the code of
  // 1 becomes version 3. A new worker runs it, so the count below starts at 1.
  const Json restored =
      result("brask_spark_manage", {{"sparkId", "counter"}, {"op", "rollback"}, {"version", 1}});
  EXPECT_EQ(restored["version"], Json(3));
  EXPECT_EQ(call("next"), Json(1));

  const Json draft = result("brask_spark_draft", {{"sparkId", "counter"}, {"op", "create"}});
  const std::filesystem::path place = std::string(*draft["draftRoot"].text());
  replace_file(place / "source" / "worker.js", "exports.next = () => 'drafted'");
  const auto on_draft = [&](const char* operation) -> Json {
    return {{"sparkId", "counter"},
            {"op", operation},
            {"draftId", draft["draftId"]},
            {"method", "next"}};
  };
  // The draft's files were changed behind the daemon's back; this takes them into the draft before
  // its worker is asked.
  result("brask_spark_draft", on_draft("syncFromFs"));
  EXPECT_EQ(result("brask_spark_worker", on_draft("draftCall")), Json("drafted"));
  // The second count since the rollback: the Spark's own worker has kept running beside the
  // draft's.
  EXPECT_EQ(call("next"), Json(2)) << "the Spark itself goes on as it was";
  // Changed once more, this time without syncFromFs: applying the draft has to take the files as
  // they are by then.
  replace_file(place / "source" / "worker.js", "exports.next = () => 'edited since'");
  // Granted after the draft was made, so the draft doesn't have it. Applying must bring the new
  // code without losing this permission.
  result("brask_spark_manage",
         {{"sparkId", "counter"}, {"op", "grantPath"}, {"path", "/home/me/Notes"}});
  const Json applied = result("brask_spark_draft", on_draft("apply"));
  EXPECT_EQ(applied["permissions"]["fs"]["read"], Json(JsonArray{"/home/me/Notes"}));
  EXPECT_EQ(call("next"), Json("edited since"));
}

// An agent changes what the user has open in his editor.
TEST_F(SparksTest, AnEditThatNobodyHasReadCanBeFoundAgain) {
  create(kCounter);
  replace_file(files / "data/data/sparks/counter/source/index.html", "<p>an hour of work</p>");
  result("brask_spark_update", {{"sparkId", "counter"}, {"source", {{"html", "<p>theirs</p>"}}}});
  // The user's text was only in the file when the update replaced it. The daemon must have noticed
  // and kept a copy first, and that is the only one there is.
  const Json copies = result("brask_spark_snapshot_list", {{"sparkId", "counter"}});
  ASSERT_EQ(copies.array()->size(), 1);
  result("brask_spark_snapshot_rollback",
         {{"sparkId", "counter"}, {"versionId", copies.array()->front()["versionId"]}});
  // Rolling back has to restore both the source and the page compiled from it.
  const Json spark = result("brask_spark_get", {{"id", "counter"}});
  EXPECT_EQ(spark["source"]["html"], Json("<p>an hour of work</p>"));
  EXPECT_THAT(std::string(*spark["compiled_html"].text()), HasSubstr("an hour of work"));
}

TEST_F(SparksTest, ASparkGetsNoRightsThatTheUserHasntGiven) {
  const Json shell = {{"shell", {{"allow", JsonArray{"sh"}}}}};
  const std::filesystem::path folder = files / "folder";
  std::filesystem::create_directories(folder);
  replace_file(folder / "spark.json", write_json({{"id", "guest"},
                                                  {"name", "Guest"},
                                                  {"version", 1},
                                                  {"created_at", 1},
                                                  {"updated_at", 1},
                                                  {"permissions", shell},
                                                  {"source", {{"html", "<p>hi</p>"}}}}));
  // Takes `more` by value, because it adds the operation and the id to it.
  const auto manage = [&](const char* operation, Json more = JsonObject()) {
    more.set("op", operation);
    more.set("sparkId", "counter");
    return result("brask_spark_manage", more);
  };
  const Json imported = manage("importFromPath", {{"path", folder.string()}});
  EXPECT_EQ(imported["name"], "Guest");
  // What spark.json lists is only a wish: the name is taken over, the permission for the shell
  // isn't.
  EXPECT_EQ(imported["permissions"], JsonObject());

  // He has taken them away, and goes back to the code of before.
  create(kCounter, shell);
  // This snapshot, version 1 and the draft below are all made while the shell is allowed, so each
  // could bring that permission back. The test goes through all three after it has been withdrawn.
  const Json snapshot = result("brask_spark_snapshot_capture", {{"sparkId", "counter"}});
  const auto draft = [&](const char* operation, Json more = JsonObject()) {
    more.set("op", operation);
    more.set("sparkId", "counter");
    return result("brask_spark_draft", more);
  };
  const Json earlier = draft("create")["draftId"];
  const Json on_draft = {
      {"sparkId", "counter"}, {"op", "draftCall"}, {"draftId", earlier}, {"method", "next"}};
  // Starts a worker for the draft, so that there is one running when the permissions go.
  EXPECT_EQ(result("brask_spark_worker", on_draft), Json(1));
  result("brask_spark_update", {{"sparkId", "counter"}, {"permissions", JsonObject()}});
  // A process that runs on would keep the rights it was started with, so withdrawing them has to
  // end the draft's worker too.
  EXPECT_EQ(result("brask_spark_worker", {{"op", "listRunning"}}), JsonArray());
  EXPECT_EQ(draft("apply", {{"draftId", earlier}})["permissions"], JsonObject());
  const Json later = draft("create")["draftId"];
  const Json tables = {{"db", true}};
  // Unlike the draft before, this one has its permissions set by a request of their own, so
  // applying it must grant them.
  draft("setPermissions", {{"draftId", later}, {"permissions", tables}});
  EXPECT_EQ(draft("apply", {{"draftId", later}})["permissions"], tables) << "he has given that";
  // Withdrawn again, so that the two rollbacks below start without permissions and anything they
  // show would come from the old state.
  result("brask_spark_update", {{"sparkId", "counter"}, {"permissions", JsonObject()}});
  EXPECT_EQ(manage("rollback", {{"version", 1}})["permissions"], JsonObject());
  result("brask_spark_snapshot_rollback",
         {{"sparkId", "counter"}, {"versionId", snapshot["versionId"]}});
  EXPECT_EQ(result("brask_spark_get", {{"id", "counter"}})["permissions"], JsonObject());
}

TEST_F(SparksTest, ASparkHasItsOwnDataUntilItGoes) {
  const Json other = create("", {{"db", true}});
  // The same id once more, without permissions. The daemon makes a longer id for it and leaves the
  // first Spark as it is.
  const Json taken = result("brask_spark_create", {{"name", "Counter"}, {"id", "counter"}});
  EXPECT_THAT(std::string(*taken["id"].text()), HasSubstr("counter-")) << "nobody loses his Spark";
  const auto on = [&](const char* operation, Json value) -> Json {
    return {{"sparkId", "counter"}, {"op", operation}, {"key", "x"}, {"value", std::move(value)}};
  };
  result("brask_spark_storage", on("set", 5));
  EXPECT_EQ(result("brask_spark_storage", on("get", {})), Json(5));
  const auto sql = [&](const char* text) -> Json {
    return {{"sparkId", "counter"}, {"sql", text}};
  };
  result("brask_spark_db_execute", sql("CREATE TABLE t (a)"));
  // Gives the number of rows changed: two values inserted, so 2.
  EXPECT_EQ(result("brask_spark_db_execute", sql("INSERT INTO t VALUES (1), (2)")), Json(2));
  EXPECT_EQ(result("brask_spark_db_query", sql("SELECT a FROM t"))["rows"].array()->size(), 2);
  // The second Spark was never given `db`. Even a query that touches no table is refused.
  EXPECT_THAT(fault("brask_spark_db_query", {{"sparkId", taken["id"]}, {"sql", "SELECT 1"}}),
              HasSubstr("does not declare required permission `db`"));
  // The quote after the id matters: the second Spark's id also begins with "counter", and it stays
  // listed after the first is deleted.
  const auto is_listed = [&] {
    return write_json(result("brask_spark_list", {})).find("\"id\":\"counter\"") !=
           std::string::npos;
  };
  EXPECT_TRUE(is_listed());
  result("brask_spark_delete", {{"sparkId", "counter"}});
  EXPECT_FALSE(is_listed());
  EXPECT_NE(fault("brask_spark_get", {{"id", "counter"}}), "");
}

TEST_F(SparksTest, AJobGoesOnAfterACrash) {
  create("exports.tick = () => 'done'", {{"schedule", true}});
  result("brask_spark_bus_call",
         {{"appId", "counter"},
          {"method", "bus.schedule.register"},
          {"params", {{"id", "j"}, {"everySecs", 3600}, {"method", "tick"}}}});
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  // Looks for the file by name anywhere below the data directory. The daemon has ended and been
  // waited for, so it can't write the file at the same time or keep the old time in memory.
  for (const auto& it : std::filesystem::recursive_directory_iterator(files / "data")) {
    if (it.path().filename() != "schedules.json") continue;
    Json stored = parse_json(*read_file(it.path()));  // and then an hour passes
    // A time long past makes the job due as soon as the next daemon reads it, where it would
    // otherwise take up to 3600 seconds.
    stored.array("jobs")->front().set("nextRunAt", 1);
    replace_file(it.path(), write_json(stored));
  }
  start();
  // Nothing has called the Spark since the start, so the daemon must take up the job by itself.
  EXPECT_EQ(daemon->event("spark://bus-event:counter")["type"], Json("schedule.tick"));
}

TEST_F(SparksTest, AModelAnswersThoseWhoMayAsk) {
  ModelServer model;
  daemon->result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry(9'000)}}});
  create("", {{"ai",
               {{"enabled", true}, {"max_tokens_per_request", 50}, {"rate_limit_per_minute", 6}}}});
  // One request for all operations. It wants 70 tokens where 50 are allowed, and has a message
  // with the role "system" in its list, so that both can be checked in what reaches the model.
  const auto ask = [](const char* operation, const char* stream) -> Json {
    return {{"sparkId", "counter"},
            {"op", operation},
            {"streamId", stream},
            {"prompt", "hi"},
            {"maxTokens", 70},
            {"messages", JsonArray{{{"role", "user"}, {"content", "a"}},
                                   {{"role", "assistant"}, {"content", "b"}},
                                   {{"role", "system"}, {"content", "c"}}}}};
  };
  model.reply(text({"Hel", "lo"}));
  EXPECT_EQ(result("brask_spark_ai", ask("chat", "s")), Json({{"streamId", "s"}}));
  EXPECT_EQ(daemon->event("spark://ai-stream")["data"]["text"], Json("Hel"));
  EXPECT_EQ(daemon->event("spark://ai-stream")["data"]["text"], Json("lo"));
  const Json end = daemon->event("spark://ai-stream");
  EXPECT_EQ(end["data"]["fullText"], Json("Hello"));
  EXPECT_EQ(end["data"]["usage"]["totalTokens"], Json(15));
  const Json sent = model.request().body();
  // The smaller of the two limits counts: 70 were wanted, 50 are allowed.
  EXPECT_EQ(sent["max_tokens"], Json(50));
  EXPECT_EQ((*sent["messages"].array())[1]["role"], Json("assistant"));
  EXPECT_EQ((*sent["messages"].array())[2]["role"], Json("user")) << "only the Spark's own is";

  model.reply(event_stream().delta({{"content", "Half"}}).finish("length").end());
  EXPECT_EQ(result("brask_spark_ai", ask("complete", ""))["truncated"], Json(true));
  // Takes this request from the model, so that the request() after the stall waits for the stalled
  // one.
  model.request();

  model.reply(stall());
  // Sent with call(), because the answer stays out while the model stalls, and result() would wait
  // for it.
  const std::string waiting = daemon->call("brask_spark_ai", ask("complete", "t"));
  // The cancel goes out only once the model has the request; earlier, there might be nothing to
  // cancel yet.
  model.request();
  result("brask_spark_ai", ask("cancel", "t"));
  EXPECT_EQ(daemon->event("spark://ai-stream")["data"]["cancelled"], Json(true));
  model.reply(status(503));
  EXPECT_THAT(fault("brask_spark_ai", ask("complete", "")), HasSubstr("HTTP 503"));
  // Here the error comes inside a stream that began normally, and its message has to reach the
  // caller unchanged.
  model.reply(event_stream().chunk("data: {\"error\":{\"message\":\"too busy\"}}\n\n").end());
  EXPECT_EQ(fault("brask_spark_ai", ask("complete", "")), "too busy");
  model.reply(event_stream().delta({{"content", "Some"}}).finish("content_filter").end());
  EXPECT_THAT(fault("brask_spark_ai", ask("complete", "")), HasSubstr("refused or filtered"));
  // The seventh request within the minute. One chat and five completions came before it, and those
  // that failed or were cancelled count too, while the cancel itself doesn't. No reply is queued,
  // since this one mustn't reach the model.
  EXPECT_EQ(fault("brask_spark_ai", ask("complete", "")),
            "AI rate limit exceeded: max 6 requests/minute");
}

TEST_F(SparksTest, ADeletedSparkAsksNoModel) {
  ModelServer model;
  daemon->result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry(9'000)}}});
  create("", {{"ai", {{"enabled", true}}}});
  model.reply(stall());
  result("brask_spark_ai", {{"sparkId", "counter"},
                            {"op", "chat"},
                            {"streamId", "s"},
                            {"messages", JsonArray{{{"role", "user"}, {"content", "a"}}}}});
  // Makes sure that the model is already at work, so that deleting the Spark has a request to
  // stop.
  model.request();
  daemon->call("brask_spark_delete", {{"sparkId", "counter"}});
  EXPECT_EQ(daemon->event("spark://ai-stream")["data"]["cancelled"], Json(true));
}

TEST_F(SparksTest, AnAgentSeesOnlyWhatThePageHandsOver) {
  ModelServer model;
  daemon->result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry(90'000)}}});
  create("", {{"agent", {{"enabled", true}}}});
  // Both replies are queued at the start because one run asks twice: the first reply makes it
  // search, and the second answers what it found.
  model.reply(tool_call("c1", "Grep", {{"path", "notes.txt"}, {"pattern", "milk"}}));
  model.reply(text({"Buy ", "milk"}));
  const Json run =
      result("brask_spark_agent_run",
             {{"appId", "counter"},
              {"prompt", "What is to be done?"},
              {"contextFiles",
               JsonArray{{{"name", "notes.txt"}, {"content", "buy milk\nsleep\nspill milk"}}}}});
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["turnId"], run["turnId"]);
  const Json turn = {
      {"appId", "counter"}, {"sessionId", run["sessionId"]}, {"turnId", run["turnId"]}};
  EXPECT_EQ(result("brask_spark_agent_turn_text", turn),
            Json({{"text", "Buy milk"}, {"status", "completed"}}));
  const Json asked = model.request().body();
  EXPECT_EQ(asked["tools"].array()->size(), 2);
  // Requests come out in the order in which they were sent, so this is the one after the search,
  // with the result as its last message.
  const Json answered = model.request().body();
  const Json& answer = answered["messages"].array()->back();
  // The two lines with "milk", without "sleep" between them. The text was given only in
  // `contextFiles`, so the search must have worked on what was handed over.
  EXPECT_THAT(std::string(answer["content"].text().value_or("")),
              HasSubstr("buy milk\nspill milk"));

  // How a turn has ended can also be asked later.
  model.reply(status(400));
  const Json failed =
      result("brask_spark_agent_run",
             {{"appId", "counter"}, {"sessionId", run["sessionId"]}, {"prompt", "And now?"}});
  daemon->event("agentic://dialog-turn-failed");
  // Removes the failed turn's request, so that the request() further down waits for the turn after
  // it.
  model.request();
  const Json failed_turn = {
      {"appId", "counter"}, {"sessionId", run["sessionId"]}, {"turnId", failed["turnId"]}};
  const std::string why = fault("brask_spark_agent_turn_text", failed_turn);
  EXPECT_NE(why, "");
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  start();
  // A new daemon gives the same reason word for word, and still has the text of the turn that went
  // well, so both were on disk before the kill.
  EXPECT_EQ(fault("brask_spark_agent_turn_text", failed_turn), why);
  EXPECT_EQ(result("brask_spark_agent_turn_text", turn)["text"], "Buy milk");

  model.reply(stall());
  const Json next =
      result("brask_spark_agent_run",
             {{"appId", "counter"}, {"sessionId", run["sessionId"]}, {"prompt", "And then?"}});
  model.request();
  // The model stalls, so the turn before is certainly still active and a second one in the same
  // session must be refused.
  EXPECT_EQ(fault("brask_spark_agent_run",
                  {{"appId", "counter"}, {"sessionId", run["sessionId"]}, {"prompt", "Now?"}}),
            "Spark session has an active turn");
  result("brask_spark_agent_cancel",
         {{"appId", "counter"}, {"sessionId", run["sessionId"]}, {"turnId", next["turnId"]}});
  daemon->event("agentic://dialog-turn-cancelled");
}

using SparkChatTest = ChatTest;

TEST_F(SparkChatTest, AnAgentChangesASpark) {
  daemon->result("brask_spark_create", {{"name", "Tea"}, {"id", "tea"}});
  // Written straight into the file, as an agent may do. FinalizeSpark names only the html and has
  // to take up this change as well.
  replace_file(files / "data/data/sparks/tea/source/ui.js", "pour()");
  model.reply(tool_call("c1", "FinalizeSpark", {{"spark_id", "tea"}, {"html", "<p>green</p>"}}));
  model.reply(text({"Done."}));
  ask("Change the Spark");
  // The agent may not change a Spark unasked: the turn waits here until allow() lets the call run.
  daemon->event("agentic://tool-confirmation-required");
  allow("c1");
  EXPECT_EQ(final_text(), "Done.");
  const Json spark = daemon->result("brask_spark_get", {{"id", "tea"}});
  EXPECT_EQ(spark["source"]["html"], Json("<p>green</p>"));
  EXPECT_EQ(spark["source"]["ui_js"], Json("pour()")) << "it may edit the files as well";
  EXPECT_THAT(std::string(*spark["compiled_html"].text()), HasSubstr("<p>green</p>"));
  // The html from the call and the script from the file together make one new version, not two.
  EXPECT_EQ(daemon->result("brask_spark_manage", {{"sparkId", "tea"}, {"op", "versions"}}),
            Json(JsonArray{1, 2}));
}

}  // namespace
}  // namespace brask
