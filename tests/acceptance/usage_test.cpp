// What requests cost, and which model they go to.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "model_server.h"
#include "running_daemon.h"

namespace brask {
namespace {

struct UsageTest : testing::Test {
  ModelServer model;
  TemporaryDirectory files;  // outlive the daemon
  std::optional<RunningDaemon> daemon;
  std::string session;
  int turns = 0;

  UsageTest() {
    start();
    JsonArray models;
    for (const char* id : {"m1", "m2"}) {
      models.push_back({{"id", id},
                        {"name", id},
                        {"provider", "openai"},
                        {"model_name", std::string("model-") + id},
                        {"base_url", model.url()},
                        {"api_key", "secret-key"},
                        {"enabled", true}});
    }
    daemon->result("set_config", {{"path", "ai.models"}, {"value", models}});
    session = *daemon->result("create_session", {{"sessionName", "Chat"}})["sessionId"].text();
  }

  // emplace destroys the RunningDaemon that is held before it makes the new one, which finds the
  // same data since the directories stay.
  void start() {
    daemon.emplace(std::map<std::string, std::string>{{"BRASK_DATA_DIR", files / "data"},
                                                      {"BRASK_HOME_DIR", files / "home"}});
  }

  // Gives the model that was asked.
  std::string ask() {
    model.reply(text({"Yes."}));
    daemon->result("start_dialog_turn", {{"sessionId", session},
                                         {"turnId", "turn-" + std::to_string(++turns)},
                                         {"userInput", "Well?"}});
    return std::string(*model.request().body()["model"].text());
  }
};

TEST_F(UsageTest, IsToldAndKept) {
  ask();
  Json shown;
  Json recorded;
  // The two events may come in either order with others between them, so this reads on until it
  // has both.
  while (shown.is_null() || recorded.is_null()) {
    const Json event = daemon->next_event();
    if (event["event"] == "agentic://token-usage-updated") shown = event["payload"];
    if (event["event"] == "token_usage://recorded") recorded = event["payload"];
  }
  EXPECT_EQ(recorded["turnId"], "turn-1");
  EXPECT_EQ(recorded["endpoint"].text(), model.url("/v1/chat/completions"));
  EXPECT_GT(recorded["totalTokens"].natural(), 0u);
  // The first pass asks the daemon that ran the turn, the second a new one, which must know the
  // turn from the disk and not count it twice.
  for (int daemons = 0; daemons < 2; ++daemons) {
    const Json usage = daemon->result("get_session_token_usage", {{"sessionId", session}});
    EXPECT_EQ(usage["totalRequests"], 1);
    EXPECT_EQ(usage["totalInputTokens"], shown["inputTokens"]);
    EXPECT_EQ(usage["totalOutputTokens"], shown["outputTokens"]);
    EXPECT_EQ(usage["totalTokens"], shown["totalTokens"]);
    start();
  }
}

TEST_F(UsageTest, SessionsOnAPoolAskItsFirstMemberAndTheNextWhenThatCannotAnswer) {
  const Json pools = daemon->result(
      "save_model_pool",
      {{"name", "Both"}, {"strategy", "balanced"}, {"member_model_ids", JsonArray{"m2", "m1"}}});
  const Json pool = (*pools["pools"].array())[0]["id"];
  const Json selection = {{"kind", "pool"}, {"pool_id", pool}};
  EXPECT_EQ(ask(), "model-m1");
  const Json target = daemon->result("update_session_model_target",
                                     {{"sessionId", session}, {"selection", selection}});
  EXPECT_EQ(target["binding"]["generation"], 1);
  EXPECT_EQ(ask(), "model-m2");
  daemon->event("agentic://dialog-turn-completed");
  // Queued before the answer that ask() adds: m2 gets the 401, then the same turn asks m1, which
  // gets "Yes.".
  model.reply(status(401));
  EXPECT_EQ(ask(), "model-m2");
  EXPECT_EQ(model.request().body()["model"], "model-m1");
  daemon->event("agentic://dialog-turn-completed");

  daemon->close_input();
  daemon->wait();
  start();
  // The failure has changed nothing that is kept: the generation is still 1, and the next turn
  // tries m2 first again.
  EXPECT_EQ(daemon->result("get_session_model_target", {{"sessionId", session}}), target);
  EXPECT_EQ(ask(), "model-m2");

  daemon->result("update_session_model_target",
                 {{"sessionId", session}, {"selection", {{"kind", "model"}, {"model_ref", "m1"}}}});
  EXPECT_EQ(ask(), "model-m1");

  // The next one only stands in for the first, also when that is off while the pool is chosen.
  const auto switch_first = [&](bool on) {
    Json models = daemon->result("get_config", {{"path", "ai.models"}});
    // Entry 1 is m2, the first member of the pool although it comes second in the list of models.
    models.array()->at(1).set("enabled", on);
    daemon->result("set_config", {{"path", "ai.models"}, {"value", models}});
  };
  switch_first(false);
  daemon->result("update_session_model_target", {{"sessionId", session}, {"selection", selection}});
  EXPECT_EQ(ask(), "model-m1");
  EXPECT_EQ(daemon->event("agentic://session-model-fallback-applied")["previousModelId"], "m2");
  switch_first(true);
  EXPECT_EQ(ask(), "model-m2");

  // Chats of which nothing else is known.
  daemon->result("set_default_model_pool", {{"poolId", pool}});
  // No session was created with this id, so the default pool decides, and its first member is m2.
  session = "new";
  EXPECT_EQ(ask(), "model-m2");
}

}  // namespace
}  // namespace brask
