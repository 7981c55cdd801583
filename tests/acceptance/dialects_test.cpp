// One conversation with each kind of model service, and then with all of them. The model
// server refuses what a real service would refuse.
#include "dialects.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

#include "base/async/task.h"
#include "running_daemon.h"

namespace brask {
namespace {

using testing::HasSubstr;

// One session whose turns can go to any of the four models, all played by one server. `workspace`
// is made from `daemon`, so it has to be declared behind it.
struct Conversation {
  ModelServer model;
  RunningDaemon daemon;
  const std::filesystem::path workspace = daemon.files() / "project";
  std::string session;
  std::vector<std::string> heard = {};  // all that the application hears, in short

  // The models are set before any turn names one by its id, and a.txt is there for the Read call
  // in `play`.
  Conversation() {
    std::filesystem::create_directories(workspace);
    std::ofstream(workspace / "a.txt") << "alpha\n";
    JsonArray models;
    for (const Dialect& dialect : kDialects) models.push_back(dialect.model(model));
    daemon.result("set_config", {{"path", "ai.models"}, {"value", models}});
    session = daemon
                  .result("create_session", {{"workspacePath", workspace.string()},
                                             {"sessionName", "Chat"}})["sessionId"]
                  .text()
                  .value();
  }

  // Gives the text that stands there when the turn has ended.
  std::string ask(const Dialect& dialect, const std::string& text, const JsonArray& images = {}) {
    // Only sends the request; the loop below reads whatever the daemon says until the turn ends. A
    // completed turn gives its final text. A failed one, or the end of the output, gives the
    // payload as JSON, so that the failed expectation shows what happened.
    daemon.call("start_dialog_turn", {{"sessionId", session},
                                      {"userInput", text},
                                      {"imageContexts", images},
                                      {"modelId", dialect.provider},
                                      {"serviceTier", "flex"},
                                      {"workspacePath", workspace.string()}});
    std::vector<std::string> tools;  // they run side by side
    for (;;) {
      const Json line = daemon.next();
      const std::string name(line["params"]["event"].text().value_or(""));
      const Json& payload = line["params"]["payload"];
      const Json& tool = payload["toolEvent"];
      // Only some services say when a thought has ended, and one has a name in its ids.
      const bool counts = name.starts_with("agentic://") && name != "agentic://stream-waiting" &&
                          name != "agentic://session-created" && payload["text"] != "";
      if (tool.object()) {
        const std::string id(tool["tool_id"].text().value_or(""));
        // Keeps what follows the last colon of the id. Without a colon, rfind gives npos, npos + 1
        // wraps to 0, and the whole id stays.
        tools.push_back(write_json(
            JsonArray{tool["event_type"], tool["tool_name"], id.substr(id.rfind(':') + 1)}));
      } else if (counts) {
        // The token counts are among what is compared, so the writers in kDialects have to report
        // equal numbers for equal replies.
        heard.push_back(name +
                        write_json(JsonArray{payload["text"], payload["contentType"],
                                             payload["diagnostic"]["category"],
                                             payload["inputTokens"], payload["totalTokens"],
                                             payload["summaryContent"], payload["finalText"]}));
      }
      if (line.is_null() || name == "agentic://dialog-turn-failed") return write_json(payload);
      if (name != "agentic://dialog-turn-completed") continue;
      // Sorted and put behind the other events, because the order in which parallel tools report
      // differs from run to run.
      std::ranges::sort(tools);
      heard.insert(heard.end(), tools.begin(), tools.end());
      return std::string(payload["finalText"].text().value_or(""));
    }
  }

  // Takes the requests that came since the last time and gives the body of the newest, or null if
  // there was none.
  Json last_request() {
    Json body;
    for (std::size_t left = model.requests() - seen; left > 0; --left, ++seen) {
      body = model.request().body();
    }
    return body;
  }
  std::size_t seen = 0;
};

// What has to be equal whichever dialect spoke first.
struct Played {
  Json history;
  std::vector<std::string> heard;
};

// `own` is spoken at first, then each of the others.
Played play(const Dialect& own) {
  Conversation chat;
  const ModelSays looks = {
      .thought = "Hm",
      .text = {"Let me ", "look."},
      .calls = {{"call_1", "Read", {{"path", "a.txt"}}}, {"call_2", "Ls", JsonObject()}}};
  // The first turn uses up four replies: a refusal for now, two calls, an answer that breaks off,
  // and the whole answer. "Half an ans" must not show in the final text.
  chat.model.reply(status(429, {{"Retry-After", "0.1"}}));
  chat.model.reply(own.say(looks));
  chat.model.reply(own.say({.thought = "So", .text = {"Half an ans"}, .breaks_off = true}));
  chat.model.reply(own.say({.text = {"It says ", "alpha."}}));
  const std::string pixel =
      "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhg"
      "GAWjR9awAAAABJRU5ErkJggg==";
  EXPECT_EQ(chat.ask(own, "What does it say?", {{{"dataUrl", pixel}}}), "It says alpha.");
  const Json request = chat.last_request();
  // The formats wrap an image differently, so only the base64 behind the 22 characters of
  // "data:image/png;base64," is looked for.
  EXPECT_THAT(write_json(request), HasSubstr(pixel.substr(22)));
  const bool has_tiers = std::string_view(own.provider).starts_with("openai");
  // The tier was asked for in each turn, but only the two providers whose names begin with
  // "openai" may be sent it; elsewhere the field has to be missing.
  EXPECT_EQ(request["service_tier"], has_tiers ? Json("flex") : Json());

  // What is stored shows in the simplest of the formats.
  chat.model.reply(kDialects[0].say({.text = {"Yes."}}));
  EXPECT_EQ(chat.ask(kDialects[0], "Sure?"), "Yes.");
  Json history = chat.last_request()["messages"];
  history.array()->erase(history.array()->begin());  // instructions, which name the session

  // The ids of the calls come again, as some services do it.
  for (const Dialect& other : kDialects) {
    // The loop includes `own`, so each of the four has to read a history that holds thoughts and
    // calls from others, and leaves more of its own.
    chat.model.reply(other.say(looks));
    chat.model.reply(other.say({.text = {"Still alpha."}}));
    EXPECT_EQ(chat.ask(other, "And now?"), "Still alpha.") << own.provider << other.provider;
  }
  // The service finds the conversation too long, the next reply serves as its summary, and the one
  // after that answers the turn. The last request must therefore contain the summary.
  chat.model.reply(status(400, {}, parse_json(own.too_long)));
  chat.model.reply(own.say({.text = {"THE SUMMARY"}}));
  chat.model.reply(own.say({.text = {"Good."}}));
  EXPECT_EQ(chat.ask(own, "Go on"), "Good.");
  EXPECT_THAT(write_json(chat.last_request()), HasSubstr("THE SUMMARY"));
  return {history, chat.heard};
}

TEST(Dialects, TellOneStoryAndTakeItUpFromEachOther) {
  std::vector<Task<Played>> plays;
  // Each play has its own server and daemon, so they can run at once. The reference stays valid
  // because kDialects outlives the tasks.
  for (const Dialect& own : kDialects) plays.push_back(spawn([&own] { return play(own); }));
  const Played expected = plays[0].join();
  // The question, the reply with two calls, their two results, the answer and "Sure?" make 6.
  // Neither the refusal nor the half answer has left a message.
  ASSERT_EQ(expected.history.array()->size(), 6u);
  for (std::size_t i = 1; i < kDialects.size(); ++i) {
    const Played played = plays[i].join();
    EXPECT_EQ(played.history, expected.history) << kDialects[i].provider;
    EXPECT_EQ(played.heard, expected.heard) << kDialects[i].provider;
  }
}

}  // namespace
}  // namespace brask
