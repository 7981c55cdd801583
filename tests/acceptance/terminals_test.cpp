// Terminals beside all that the application does.
#include <gtest/gtest.h>

#include <algorithm>

#include "model_server.h"
#include "running_daemon.h"

namespace brask {
namespace {

// A program that writes without a pause waits for the application. Nothing is lost on the way,
// neither of the terminal nor of the conversation that goes on meanwhile.
TEST(Terminals, LeaveRoomForConversations) {
  ModelServer model;
  RunningDaemon daemon;
  daemon.result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry()}}});
  std::string answer;
  ScriptedReply reply = event_stream();
  for (int word = 0; word < 1000; ++word) {
    const std::string text = std::to_string(word) + " ";
    reply.delta({{"content", text}});
    answer += text;
  }
  model.reply(reply.finish("stop"));

  daemon.result("terminal_create", {{"sessionId", "t"}, {"shell", "sh"}});
  daemon.call("terminal_write",
              {{"sessionId", "t"},
               {"data", "head -c 30000000 /dev/zero | tr '\\0' x; echo; echo done=$((1+1))\r"}});
  while (daemon.event("terminal_event")["payload"]["data"].text().value_or("").size() < 10'000) {
  }
  daemon.call("start_dialog_turn", {{"sessionId", "s"}, {"userInput", "Count"}});

  std::string said;
  std::size_t shown = 0;
  for (bool done = false, completed = false; !done || !completed;) {
    const Json line = daemon.next();
    ASSERT_FALSE(line.is_null());
    const auto name = line["params"]["event"].text().value_or("");
    const Json& payload = line["params"]["payload"];
    ASSERT_NE(name, "brask://event-stream-lagged");
    if (name == "agentic://text-chunk") said += payload["text"].text().value_or("");
    completed = completed || name == "agentic://dialog-turn-completed";
    if (const auto data = payload["payload"]["data"].text(); data && name == "terminal_event") {
      shown += static_cast<std::size_t>(std::ranges::count(*data, 'x'));
      done = done || data->find("done=2") != data->npos;
      sleep_for(std::chrono::milliseconds(2));  // draws it
    }
  }
  EXPECT_EQ(said, answer);
  EXPECT_GT(shown, 29'000'000u);  // without what came before the turn
}

// Each key is a request of its own, and nobody waits for the answers.
TEST(Terminals, KeepTheOrderOfKeys) {
  RunningDaemon daemon;
  daemon.result("terminal_create", {{"sessionId", "t"}, {"shell", "sh"}});
  const auto see = [&](const std::string& text) {
    for (std::string seen; seen.find(text) == seen.npos;) {
      seen += daemon.event("terminal_event")["payload"]["data"].text().value_or("");
      ASSERT_LT(seen.size(), 10'000u) << seen;
    }
  };
  // What the shell makes of it looks like no echo, wherever its prompt comes in between.
  const std::string keys = "echo abc$((4))def\r";
  for (int round = 0; round < 50; ++round) {
    std::string requests;
    for (const char key : keys) {
      requests += write_json({{"jsonrpc", "2.0"},
                              {"id", "k"},
                              {"method", "terminal_write"},
                              {"params", {{"sessionId", "t"}, {"data", std::string(1, key)}}}}) +
                  "\n";
    }
    daemon.send(requests);
    see("abc4def");
  }
}

}  // namespace
}  // namespace brask
