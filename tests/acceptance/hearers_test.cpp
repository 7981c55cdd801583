// Who hears what is said to a model on this machine.
#include <gmock/gmock.h>

#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

// Whatever leaves the machine goes through a proxy, which answers as everybody there.
struct HearersTest : ChatTest {
  // Stands in for everything beyond this machine: it is set as the proxy, so its requests show
  // what left. The hosts end in ".example", a name reserved for such uses, so they are reached
  // through the proxy or not at all.
  ModelServer outside;
  Json usual = model.entry();

  HearersTest() {
    usual.set("id", "usual");
    usual.set("base_url", "http://models.example/v1");
    // Both models are set up, but the primary one is the model outside. Whatever doesn't keep to
    // the model of its chat therefore ends up at the proxy, where the test sees it.
    for (const auto& [path, value] :
         {std::pair<const char*, Json>("ai.models", JsonArray{model.entry(), usual}),
          {"ai.default_models", {{"primary", "usual"}}},
          {"ai.proxy", {{"enabled", true}, {"url", outside.url("")}}},
          {"tool_permissions.policy.preset", "full_access"}}) {
      daemon->result("set_config", {{"path", path}, {"value", value}});
    }
    // Memories are another way out: their texts would go to this endpoint, which lies behind the
    // same proxy.
    daemon->result("memory_cloud_embedding_set_config", {{"enabled", true},
                                                         {"endpoint", "http://meanings.example/v1"},
                                                         {"model", "small"},
                                                         {"apiKey", "0123456789"}});
  }

  void wait_for_end(const Json& of_session) {
    while (daemon->event("agentic://dialog-turn-completed")["sessionId"] != of_session) continue;
  }
  void wait_for_worker() {
    while (daemon->event("brask://worker-updated")["status"] != "completed") continue;
  }

  // What the application asks for by itself, beside a chat.
  void ask_around(const Json& chat) {
    // A title and a question beside the chat both hand its content to a model, so both have to
    // keep to the model of that chat.
    daemon->result("generate_session_title",
                   {{"sessionId", chat}, {"userMessage", "About the plum"}, {"forceAi", true}});
    // The id is derived from the chat, so the two chats of the test get different children, and
    // wait_for_end() can tell their turns apart.
    const std::string child = "beside-" + std::string(chat.text().value());
    daemon->result("btw_ask_stream", {{"requestId", child},
                                      {"sessionId", chat},
                                      {"childSessionId", child},
                                      {"question", "What about the plum?"}});
    wait_for_end(child);
  }
};

TEST_F(HearersTest, OfWhatIsSaidToAModelOnThisMachineAreNoOthers) {
  const Json at = {{"clientId", "corvale"}, {"workspacePath", workspace.string()}};
  // Takes the first value as a copy, so `at` and `there` can be extended again and again without
  // changing.
  const auto with = [](Json all, const Json& more) {
    for (const auto& [name, value] : *more.object()) all.set(name, value);
    return all;
  };
  const auto use = [](const char* id, const char* name, const Json& arguments) {
    return ScriptedCall{id, "CallDeferredTool", {{"name", name}, {"arguments", arguments}}};
  };
  // Each call leaves the word "plum" in another store: memories, workers, jobs and items. Wherever
  // one of them leaks, the same word gives it away.
  model.reply(
      tool_calls(
          {use("1", "memory_remember", {{"text", "The plum pays late each month"}}),
           use("2", "memory_search", {{"query", "plum"}}),
           use("3", "worker_start", {{"prompt", "Look for the plum"}}),
           // Of another program, whose agent has the usual model.
           use("4", "worker_start", {{"prompt", "Look for a third plum"}, {"engine", "corvale"}}),
           use("5", "job_start",
               {{"title", "Count each plum"}, {"command", "echo plum"}, {"wakeOnComplete", false}}),
           use("7", "item_add", {{"title", "Write to the plum"}})}),
      "Begin here");
  // The agent of the other program reaches the workers through a shell command. It even names the
  // model outside, which must not win over where the words came from.
  model.reply(tool_call("6", "bash",
                        {{"command",
                          "brask-mcp call brask-orchestration worker_start "
                          R"('{"prompt": "Look for the other plum", "model": "usual"}')"}}),
              "Begin there");
  // Spare replies for whatever follows in no fixed order: the ends of turns, workers, titles and
  // the questions beside the chats.
  for (int reply = 0; reply < 20; ++reply) model.reply(text({"Fine"}));

  // Moves this chat from the primary model to the one on this machine before anything is said in
  // it.
  daemon->result("update_session_model", {{"sessionId", session}, {"modelId", "m1"}});
  ask("Begin here: the plum is a client");
  // Two of the calls above start workers. The third worker comes from the other chat and is waited
  // for after its permissions are given.
  for (int worker = 0; worker < 2; ++worker) wait_for_worker();
  ask_around(session);

  const Json corvale = daemon->result("create_acp_flow_session", at)["sessionId"];
  const Json there = with(at, {{"sessionId", corvale}});
  daemon->result("set_acp_session_model", with(there, {{"modelId", "m1"}}));
  daemon->result("start_acp_dialog_turn",
                 with(there, {{"turnId", "t"}, {"userInput", "Begin there: the plum again"}}));
  for (int question = 0; question < 2; ++question) {  // the command, and what it does
    const Json asked = daemon->event("backend-event-acppermissionrequest");
    daemon->call("submit_acp_permission_response",
                 {{"permissionId", asked["permissionId"]}, {"approve", true}});
  }
  wait_for_worker();
  ask_around(corvale);

  // Another chat hears nothing of it, though it has the same memories, workers and jobs.
  const char* const models = "http://models.example/";
  const Json workers = daemon->result("brask_worker_list");
  EXPECT_EQ(workers.array()->size(), 3U);
  const Json jobs = daemon->result("brask_bg_job_list");
  // Stops the test here if the number is wrong, because the id of the first job is read below.
  ASSERT_EQ(jobs.array()->size(), 1U);
  // None of these questions contains "plum", so the word can get into the new chat only through
  // what the tools return.
  std::vector<ScriptedCall> looks = {use("a", "memory_search", {{"query", "Who pays late?"}}),
                                     use("b", "worker_list", {{"all", true}}),
                                     use("c", "job_list", JsonObject()),
                                     use("e", "item_list", {{"all", true}}),
                                     use("f", "item_show", {{"number", 1}}),
                                     use("d", "job_status", {{"jobId", (*jobs.array())[0]["id"]}})};
  for (const Json& worker : *workers.array()) {
    const std::string id(*worker["id"].text());
    looks.push_back(use(id.c_str(), "worker_read", {{"workerId", id}}));
  }
  // Tied to the host of the models, since requests for embeddings arrive at the same proxy and
  // must not use up these replies.
  outside.reply(tool_calls(looks), models);
  outside.reply(text({"Nobody"}), models);
  const std::string chat = session;
  // This chat isn't given a model of its own, so it uses the primary one, outside. The id of the
  // first chat is kept for the last question.
  session = daemon->result("create_session", {{"workspacePath", workspace.string()}})["sessionId"]
                .text()
                .value();
  ask("Who pays late each month?");
  EXPECT_EQ(final_text(), "Nobody");
  // The number is taken once, before any request is read. The whole bytes are searched, so the
  // word would be found in a prompt, a tool result or an embedding request alike.
  for (std::size_t left = outside.requests(); left > 0; --left) {
    EXPECT_THAT(outside.request().bytes, Not(HasSubstr("plum")));
  }

  // No other model takes over when this one is gone.
  daemon->result("set_config", {{"path", "ai.models"}, {"value", JsonArray{usual}}});
  // Uses answer() and not result() because an error is what the test wants here: the model of the
  // first chat has been taken from the settings, and only the one outside is left.
  const Json refused =
      daemon->answer(daemon->call("btw_ask_stream", {{"requestId", "late"},
                                                     {"sessionId", chat},
                                                     {"childSessionId", "late"},
                                                     {"question", "Who was it?"}}));
  EXPECT_THAT(write_json(refused["error"]), HasSubstr("isn't told what was said to it"));
}

}  // namespace
}  // namespace brask
