// The pages of the Sparks that we bring along, in the system's real Chromium, with a page around
// them that stands in for the application.
#include <gmock/gmock.h>

#include "base/async/fair_mutex.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/net/test_server.h"
#include "base/test_file.h"
#include "model_server.h"
#include "running_daemon.h"

namespace brask {
namespace {

using testing::HasSubstr;

// Connects the daemon, a small web server and Chromium. A test leaves a script in `wanted_`; the
// page in the browser fetches it from /next, runs it and posts the outcome to /report, for which
// in_page() waits. What a Spark asks of the application meanwhile comes in through /rpc, and
// answer() plays the application or passes it on to the daemon. Test and server thus share one
// daemon, and take turns with `speaking_`.
class SparkPagesTest : public testing::Test {
 protected:
  SparkPagesTest() {
    // The daemon answers before the Sparks that come along are all listed, and the tests open them
    // by name, so the browser has to wait for six.
    while (result("brask_spark_list")["result"].array()->size() < 6) {
      sleep_for(std::chrono::milliseconds(10));
    }
    result("brask_spark_surface_mark_ready", {{"ready", true}});
    // Started only now, when the Sparks are there. The server has existed since the members were
    // constructed, so its url() is known. Profile and HOME lie in the test's directory, which
    // keeps the user's own browser settings out of it.
    browser_.emplace(
        Command{.program = "chromium",
                .arguments = {"--headless=new", "--no-sandbox", "--disable-gpu",
                              "--autoplay-policy=no-user-gesture-required", "--log-level=3",
                              "--user-data-dir=" + (files_ / "profile").string(), site_.url()},
                .environment = {{"HOME", files_.path()}},
                .never_outlives_us = true});
  }

  // Call and answer share one turn, because RunningDaemon has no lock of its own: two threads
  // reading at once would take each other's lines and spoil its buffer.
  Json result(const std::string& method, const Json& params = {}) {
    const auto turn = speaking_.lock();
    return daemon_.answer(daemon_.call(method, params));
  }

  // Runs it in the page of a Spark; `byId` gives its elements.
  Json in_page(std::string_view spark, std::string_view script) {
    // Emptied before the script is offered; otherwise the wait below could end at once with the
    // report of the script before.
    report_.set({});
    wanted_.set({{"spark", spark}, {"script", script}});
    Json report;
    // When the 60 seconds run out, `report` is still null, and the expectation below fails with
    // the name of the Spark.
    within(std::chrono::seconds(60),
           [&] { report = wait_for(report_.until([](const Json& it) { return !it.is_null(); })); });
    EXPECT_TRUE(report.find("result")) << spark << ": " << write_json(report);
    return report["result"];
  }

  // As agents use it.
  Json use_tool(std::string_view spark, std::string_view tool, const Json& params) {
    // Kept across both locked parts: the agent's call stays open while the page works, and is
    // answered only after the page's result has been reported.
    std::string call;
    Json request;
    {
      const auto turn = speaking_.lock();
      call = daemon_.call(
          "brask_spark_agent_tool_invoke",
          {{"appId", spark}, {"toolName", tool}, {"params", params}, {"timeoutMs", 60'000}});
      request = daemon_.event("agentic://spark-web-request");
    }
    // `speaking_` must be free here. The tool may read or write the storage, which comes back
    // through /rpc and result(); with the lock still held, that call would wait for us while we
    // wait for the page.
    const Json answer = in_page(spark, "return act(page, " + write_json(request["toolName"]) +
                                           ", " + write_json(request["params"]) + ")");
    const auto turn = speaking_.lock();
    // Nobody waits for the answer to this one. If it comes first, answer(call) puts it aside under
    // its own id.
    daemon_.call("brask_spark_surface_report_result", {{"requestId", request["requestId"]},
                                                       {"success", answer["ok"]},
                                                       {"result", answer["value"]},
                                                       {"error", answer["error"]}});
    return daemon_.answer(call)["result"];
  }

  const TemporaryDirectory files_;
  Json folder_;                        // that the user picks
  Watched<std::string> shown_;         // what was to be opened in a window
  std::atomic<bool> is_busy_ = false;  // and refuses the next look into the storage
  RunningDaemon daemon_;

 private:
  // Gives what the application would reply to a Spark, as an object with "result" or "error".
  // Calls for the worker or an agent get the Spark's id as `appId` and bring back the daemon's
  // whole answer, which has the same form.
  Json answer(const Json& asked) {
    const Json& params = asked["params"];
    // exchange() clears the flag as it reads it, so one look is refused and the next goes through.
    // Calls other than storage.get don't get as far as the exchange and leave the flag alone.
    if (params["method"] == "storage.get" && is_busy_.exchange(false)) {
      return {{"error", {{"message", "Too many requests"}}}};
    }
    if (asked["method"] == "worker.call") {
      return result(
          "brask_spark_worker_call",
          {{"appId", asked["spark"]}, {"method", params["method"]}, {"params", params["params"]}});
    }
    if (asked["method"] == "agent.run" || asked["method"] == "agent.turnText") {
      Json all = params;
      all.set("appId", asked["spark"]);
      return result(
          asked["method"] == "agent.run" ? "brask_spark_agent_run" : "brask_spark_agent_turn_text",
          all);
    }
    if (asked["method"] == "media.openWebview") shown_.set(std::string(*params["url"].text()));
    // Only the dialog has something to give; other requests that reach this line get null.
    return {{"result", asked["method"] == "dialog.open" ? folder_ : Json()}};
  }

  // Answers one request after another until an empty one ends the connection. A request for /next
  // holds its connection until a test wants something, so what the page asks meanwhile has to come
  // over another.
  void serve(TestServer::Connection& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      // In "GET /page/tea HTTP/1.1" the target starts at 4 and the next space is at 13, which
      // gives "/page/tea"; without the six characters of "/page/" the id "tea" is left.
      const std::size_t target = request.find(' ') + 1;
      const std::string path = request.substr(target, request.find(' ', target) - target);
      const std::string body = request.substr(request.find("\r\n\r\n") + 4);
      if (path.starts_with("/page/")) {
        const Json spark = result("brask_spark_get", {{"id", path.substr(6)}});
        connection.answer(*spark["result"]["compiled_html"].text(),
                          "Content-Type: text/html; charset=utf-8\r\n");
      } else if (path == "/rpc") {
        connection.answer(write_json(answer(parse_json(body))));
      } else if (path == "/next") {
        const Json wanted = wait_for(wanted_.until([](const Json& it) { return !it.is_null(); }));
        // Cleared once it is taken, so that the page's next visit waits for a new script and
        // doesn't run this one twice.
        wanted_.set({});
        connection.answer(write_json(wanted));
      } else if (path == "/report") {
        // Answered first: as soon as `report_` is set, in_page() returns and the test may end, and
        // the server with it.
        connection.answer("{}");
        report_.set(parse_json(body));
      } else {
        connection.answer(*read_file(test_file("stand_ins/spark_shell/index.html")),
                          "Content-Type: text/html\r\n");
      }
    }
  }

  FairMutex speaking_;  // with the daemon
  Watched<Json> wanted_, report_;
  // Declared after what serve() uses, since a connection may be served as soon as the server
  // exists.
  TestServer site_{[this](auto& connection) { serve(connection); }};
  std::optional<Child> browser_;
};

TEST_F(SparkPagesTest, AnswerClicksAndAgents) {
  // The new pattern has a single group, so "$2" in the replacement refers to nothing, and
  // JavaScript leaves it as text.
  EXPECT_EQ(in_page("builtin-regex-playground", R"(
      await until(() => page.document.querySelectorAll('mark').length === 2);
      byId('pattern').value = '(b)ob';
      byId('pattern').dispatchEvent(new Event('input'));
      return byId('replaced').textContent;)"),
            Json("ada@example, $2@test"));

  EXPECT_EQ(in_page("builtin-brask-focus", R"(
      await until(() => !byId('toggle').disabled);
      byId('toggle').click();
      return until(() => byId('left').textContent.startsWith('24:'));)"),
            Json(true));

  in_page("builtin-brask-cinema", R"(
      await until(() => byId('speed').length);
      byId('address').value = 'example.org/film';
      byId('go').requestSubmit();)");
  // The address was typed without a scheme, and the page has to add it. The window itself is never
  // opened: answer() only notes the address.
  wait_for(shown_.until("https://example.org/film"));

  in_page("builtin-brask-notes", R"(
      await until(() => !byId('notes').disabled);
      byId('notes').value = 'tea';
      byId('notes').dispatchEvent(new Event('input'));
      await until(() => byId('state').textContent);)");
  EXPECT_EQ(use_tool("builtin-brask-notes", "notes.append", {{"text", "milk"}}),
            Json({{"text", "tea\nmilk"}}));
  // Asks the daemon and not the page, to see that the text was stored and not just shown.
  EXPECT_EQ(result("brask_spark_storage",
                   {{"sparkId", "builtin-brask-notes"}, {"op", "get"}, {"key", "notes"}})["result"],
            Json("tea\nmilk"));
}

TEST_F(SparkPagesTest, WorkForWhoImportsThem) {
  const std::string bundle = files_ / "tea.spark";
  result("brask_spark_create",
         {{"id", "tea"}, {"name", "Tea"}, {"source", {{"html", "<p id=cups></p>"}, {"ui_js", R"(
      await app.storage.set('cups', 2);
      document.getElementById('cups').textContent = await app.storage.get('cups');)"}}}});
  EXPECT_EQ(in_page("tea", "return until(() => byId('cups').textContent);"), Json("2"));
  result("brask_spark_bundle_export", {{"sparkId", "tea"},
                                       {"archivePath", bundle},
                                       {"name", "Tea"},
                                       {"version", "1.0.0"},
                                       {"entry", "source/index.html"}});
  // Deleted before the import, so that the page seen below can come only from the bundle.
  result("brask_spark_delete", {{"sparkId", "tea"}});
  const Json review = result("brask_spark_bundle_inspect", {{"archivePath", bundle}})["result"];
  result("brask_spark_bundle_import",
         {{"reviewId", review["reviewId"]}, {"approved", JsonArray()}});
  // Its page may load nothing from elsewhere.
  EXPECT_EQ(in_page("tea", R"(
      byId('cups').textContent = '';
      page.location.reload();
      return until(() => byId('cups')?.textContent);)"),
            Json("2"));
}

TEST_F(SparkPagesTest, NeverWriteOverWhatTheyCouldNotRead) {
  // Goes straight to the daemon and not through answer(), so it is neither refused by `is_busy_`
  // nor uses the flag up.
  const auto notes = [&](const char* operation) {
    return result("brask_spark_storage", {{"sparkId", "builtin-brask-notes"},
                                          {"op", operation},
                                          {"key", "notes"},
                                          {"value", "tea"}})["result"];
  };
  notes("set");
  // Set after the text is stored. The page's first look is refused, and it has to show "tea" all
  // the same, not an empty field that could be saved over it.
  is_busy_ = true;
  EXPECT_EQ(in_page("builtin-brask-notes", R"(
      await until(() => !byId('notes').disabled);
      return byId('notes').value;)"),
            Json("tea"));
  is_busy_ = true;
  use_tool("builtin-brask-notes", "notes.append", {{"text", "milk"}});
  // Appending needs the old text. Since that couldn't be read, "milk" alone must not take its
  // place.
  EXPECT_EQ(notes("get"), Json("tea"));
}

TEST_F(SparkPagesTest, PlayTheMusicThatTheirWorkerFinds) {
  // The length is given because the text contains zero bytes, and a string made from the bare
  // pointer would end at the first.
  std::string sound("RIFF\0\0\0\0WAVEfmt \20\0\0\0\1\0\1\0\x40\x1f\0\0\x40\x1f\0\0\1\0\10\0data",
                    40);
  sound += std::string("\0\x80\0\0", 4) + std::string(0x8000, '\x80');
  std::filesystem::create_directory(files_ / "music");
  replace_file(files_ / "music/01 Ada - Song.wav", sound);
  // Needed before the click on `add`, for which answer() hands it out as the folder chosen in the
  // dialog.
  folder_ = (files_ / "music").string();
  EXPECT_EQ(in_page("builtin-brask-wave", R"(
      await until(() => byId('add').textContent);
      byId('add').click();
      (await until(() => page.document.querySelector('#tracks li'))).click();
      await until(() => byId('position').value > 0);
      return byId('artist').textContent;)"),
            Json("Ada"));
  EXPECT_EQ(use_tool("builtin-brask-wave", "wave.pause", {})["playing"], Json(false));
}

TEST_F(SparkPagesTest, ShowTheSlidesThatAnAgentWrites) {
  ModelServer model;
  result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry(90'000)}}});
  // The line "---" parts two slides, hence "1 / 2", and the first has "green" as its list item.
  // The text comes in two pieces, with the break right after that line.
  model.reply(text({"# Tea\n- green\n---\n", "# Milk"}));
  EXPECT_EQ(in_page("builtin-ppt-live", R"(
      await until(() => !byId('draft').disabled);
      byId('wish').value = 'drinks';
      byId('ask').requestSubmit();
      await until(() => byId('place').textContent === '1 / 2');
      return page.document.querySelector('#slide li').textContent;)"),
            Json("green"));
}

}  // namespace
}  // namespace brask
