// Model services as the user sets them up: what there is, whether it works, how it thinks.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/git/test_repository.h"
#include "model_server.h"
#include "running_daemon.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

// The replies of the model are used up in order, so the first two cases must stay in front and in
// step with them. The other two fail before any reply is needed.
TEST(ProvidersTest, AConnectionTestTellsWhatIsWrong) {
  ModelServer model;
  RunningDaemon daemon;
  const std::string key = "a-key-that-nobody-may-see";
  // The answer comes in two pieces and must be put together to read "OK".
  model.reply(text({"O", "K"}));
  // The service repeats the key in its own message, which is what makes the check for the key at
  // the end of the loop worth having.
  model.reply(status(401, {}, {{"error", {{"message", "Incorrect API key: " + key}}}}));
  // A null code stands for no code at all: neither success nor a refusal by the service itself has
  // one, only trouble on the way to it.
  const std::tuple<std::string, Json, const char*> cases[] = {
      // address, code, and what is said
      {model.url(), nullptr, "OK"},
      {model.url(), nullptr, "Incorrect API key"},
      {"http://127.0.0.1:1/v1", "network_issue", "refused"},
      {model.tls_url(), "tls_or_certificate_issue", "certificate"},
  };
  for (const auto& [url, code, said] : cases) {
    const Json result = daemon.result(
        "test_ai_connection",
        {{"config", {{"base_url", url}, {"api_key", key}, {"model_name", "coder-2"}}}});
    // Decides which member is read below: the words of the model on success, the details of the
    // error otherwise.
    const bool works = result["success"] == Json(true);
    EXPECT_EQ(works, std::string_view(said) == "OK") << url;
    EXPECT_EQ(result["message_code"], code) << url;
    EXPECT_THAT(std::string(result[works ? "model_response" : "error_details"].text().value()),
                HasSubstr(said));
    EXPECT_LT(result["response_time_ms"].natural().value(), 60'000u) << url;
    // Looks through the whole result, so the key may not turn up in any member of it.
    EXPECT_THAT(write_json(result), Not(HasSubstr(key)));
  }
}

// A preset is followed from the creation of a session, through a turn with another model, to a
// later choice for the open session.
TEST(ProvidersTest, TheChosenReasoningReachesTheModel) {
  ModelServer model;
  RunningDaemon daemon;
  const auto entry = [&](const char* id) {
    return Json{{"id", id}, {"provider", "openai"}, {"base_url", model.url()}, {"api_key", "k"}};
  };
  daemon.result("set_config",
                {{"path", "ai.models"}, {"value", JsonArray{entry("gpt-5"), entry("o3")}}});
  // Returns the whole answer and not just the result, because the first use expects an error.
  const auto create = [&](const char* name, const char* preset) {
    const Json config = {{"modelName", name}, {"reasoningPreset", preset}};
    return daemon.answer(daemon.call(
        "create_session", {{"workspacePath", daemon.files().path().string()}, {"config", config}}));
  };
  EXPECT_EQ(create("o3", "minimal")["error"]["message"],
            "Unsupported reasoning preset `minimal` for model `o3`");

  const Json session = create("gpt-5", "minimal")["result"]["sessionId"];
  model.reply(text({"Hello"}));
  daemon.result("start_dialog_turn", {{"sessionId", session}, {"userInput", "Hi"}});
  EXPECT_EQ(model.request().body()["reasoning_effort"], "minimal");
  // The turn has to be over before the next one is started, or the next would have to wait behind
  // it.
  daemon.event("agentic://dialog-turn-completed");

  // The other model has no such preset, so it goes by its own ways.
  model.reply(text({"Hello"}));
  daemon.result("start_dialog_turn",
                {{"sessionId", session}, {"userInput", "Hi"}, {"modelId", "o3"}});
  // The member must be missing altogether; "minimal" may not be carried over to a model that
  // refuses it.
  EXPECT_EQ(model.request().body().find("reasoning_effort"), nullptr);
  daemon.event("agentic://dialog-turn-completed");

  // What is chosen for an open session holds from its next turn on.
  const Json chosen = daemon.result(
      "update_session_model_selection",
      {{"sessionId", session}, {"selection", {{"modelId", "o3"}, {"reasoningPreset", "LOW"}}}});
  // The preset was given as "LOW" and comes back in small letters, which is also the form the
  // model gets.
  EXPECT_EQ(chosen["reasoningPreset"], "low");
  model.reply(text({"Hello"}));
  daemon.result("start_dialog_turn", {{"sessionId", session}, {"userInput", "Hi"}});
  // Each call of request() takes the next request, so this one is kept for both checks.
  const Json request = model.request().body();
  EXPECT_EQ(request["model"], "o3");
  EXPECT_EQ(request["reasoning_effort"], "low");
  daemon.event("agentic://dialog-turn-completed");
  // No turn follows this switch, so no reply is scripted for it; only the answer is looked at.
  const Json switched =
      daemon.result("brask_kernel_switch_model", {{"sessionId", session}, {"modelId", "gpt-5"}});
  EXPECT_EQ(switched["model"], "gpt-5");
}

// The title comes from the model when it answers, and from the changed path when it does not.
TEST(ProvidersTest, AModelWritesACommitMessage) {
  ModelServer model;
  RunningDaemon daemon;
  daemon.result("set_config", {{"path", "ai.models"},
                               {"value", JsonArray{{{"id", "coder-2"},
                                                    {"provider", "openai"},
                                                    {"base_url", model.url()},
                                                    {"api_key", "k"}}}}});
  const TestRepository repository;
  repository.write("src/app.ts", "let a = 1;\n");
  repository.commit();
  // Written after the commit, so this is the change that the message has to describe.
  repository.write("src/app.ts", "let a = 2;\n");
  // Neither piece is whole JSON by itself. Together they give the type "fix" and the title, which
  // are joined as "fix: Count from two".
  model.reply(text({R"({"commit_type": "fix", "title": )", R"("Count from two"})"}));
  const Json request = {{"repoPath", repository.path().string()}};
  EXPECT_EQ(daemon.result("generate_commit_message", request)["title"], "fix: Count from two");
  EXPECT_THAT(model.request().bytes, HasSubstr("let a = 2;"));
  // With an error from the model the title is built from src/app.ts alone: the folder becomes the
  // scope and the file name the subject.
  model.reply(status(400));
  EXPECT_EQ(daemon.result("preview_commit_message", request)["title"],
            "refactor(src): update app.ts");
}

// The replies are scripted before the daemon exists, because it asks for the catalogue as soon as
// it starts.
TEST(ProvidersTest, TheCatalogueOfModelsIsRefreshedAtTheStart) {
  ModelServer server;
  server.reply(status(503));
  server.reply(status(503));
  server.reply(status(200, {}, {{"acme", {{"models", {{"m", {{"reasoning", true}}}}}}}}));
  RunningDaemon daemon({{"MARIVEX_MODELS_DEV_URL", server.url("/api.json")}});
  EXPECT_TRUE(daemon.event("ai://model-catalog-updated")["sha256"].text()) << "without being asked";
  // Two failures and one success make three requests: it tries again after a 503 and stops once it
  // has the catalogue.
  EXPECT_EQ(server.requests(), 3u);
  // Coming right after a success, this call is held back and needs no further reply. The count of
  // one is the single model in the catalogue above, which is marked as reasoning.
  const Json again = daemon.result("refresh_models_dev_catalog_now");
  EXPECT_EQ(again["outcome"], "throttled");
  EXPECT_EQ(again["status"]["active_source"], "cache");
  EXPECT_EQ(again["status"]["reasoning_model_count"], Json(1));
}

}  // namespace
}  // namespace brask
