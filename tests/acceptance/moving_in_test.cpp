// Somebody has used the application for years, with an earlier version that wrote its files in
// older forms. Now this daemon starts on them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/atomic_write_json.h"
#include "base/files/json_file.h"
#include "chat_fixture.h"
#include "settings/workspace_directories.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

constexpr const char* kThen = "2025-06-01T08:00:00+00:00";
constexpr std::uint64_t kThenMs = 1'748'764'800'000;

struct MovingInTest : testing::Test {
  MovingInTest() {
    fs::create_directories(project);
    write("data/config/app.json",
          {{"ai",
            {{"models", JsonArray{model.entry()}},
             {"agent_profiles",
              {{"agentic",
                {{"profile_id", "agentic"},
                 {"removed_tools", JsonArray{"WebSearch"}},
                 {"disabled_user_skills", JsonArray{"user::brask::tea"}}}}}}}},
           {"tool_permissions",
            {{"policy",
              {{"rules",
                JsonArray{{{"action", "GoneTool"}, {"resource", "*"}, {"effect", "deny"}}}}}}}},
           {"written_by_somebody", 1}});
    write(
        "data/acp_config.json",
        {{"acpClients", {{"mine", {{"command", "/no/such/agent"}, {"permission_mode", "ask"}}}}}});
    write("data/data/workspace_data.json", {{"workspaces",
                                             {{"w1",
                                               {{"id", "w1"},
                                                {"name", "project"},
                                                {"rootPath", project.string()},
                                                {"workspaceType", "Other"},
                                                {"workspaceKind", "normal"},
                                                {"openedAt", kThen},
                                                {"lastAccessed", kThen}}}}},
                                            {"openedIds", JsonArray{"w1"}}});
    // The application was closed while the agent worked, with more to do.
    const fs::path sessions = local_workspace_sessions_dir(
        {files / "data", files / "data/data", files / "home"}, project);
    atomic_write_json(sessions / "old/metadata.json", {{"sessionId", "old"},
                                                       {"sessionName", "Old"},
                                                       {"agentType", "agentic"},
                                                       {"createdAt", kThenMs},
                                                       {"lastActiveAt", kThenMs},
                                                       {"turnCount", 1},
                                                       {"workspaceId", "w1"},
                                                       {"workspacePath", project.string()}});
    atomic_write_json(
        sessions / "old/turns/turn-0000.json",
        {{"turnId", "t0"},
         {"turnIndex", 0},
         {"sessionId", "old"},
         {"timestamp", kThenMs},
         {"startTime", kThenMs},
         {"status", "inprogress"},
         {"userMessage", {{"id", "u0"}, {"content", "Clean up"}, {"timestamp", kThenMs}}},
         {"modelRounds", JsonArray()}});
    write("data/chat_ai/turn_queue.json",
          {{"prompts", JsonArray{prompt("p1", "queue", "pending"), prompt("p2", "steer", "pending"),
                                 prompt("p3", "queue", "dispatching")}}});
    write("data/chat_ai/workers.json", {{"workers", JsonArray{{{"id", "k1"},
                                                               {"title", "Painter"},
                                                               {"status", "working"},
                                                               {"sessionId", "old"},
                                                               {"workspaceId", "w1"},
                                                               {"engine", "Standard"},
                                                               {"lastReport", "Paint the fence"},
                                                               {"startedAt", kThen},
                                                               {"updatedAt", kThen}}}}});
    write("data/data/bg_jobs/job_1.json",
          {{"id", "job_1"},
           {"sessionId", "old"},
           {"workspacePath", project.string()},
           {"title", "Build"},
           {"command", "make"},
           {"cwd", project.string()},
           {"status", "running"},
           {"startedAt", kThen},
           {"updatedAt", kThen},
           {"logPath", (files / "data/data/bg_jobs/job_1.log").string()},
           {"logTruncated", false},
           {"lineCount", 0},
           {"outputBytes", 0},
           {"onCompletePrompt", "Deploy it"},
           {"wakeOnComplete", true},
           {"dismissed", false}});
    daemon.emplace(std::map<std::string, std::string>{{"BRASK_DATA_DIR", files / "data"},
                                                      {"BRASK_HOME_DIR", files / "home"}});
  }

  void write(const std::string& name, const Json& document) {
    atomic_write_json(files / name, document);
  }
  Json prompt(const char* id, const char* mode, const char* status) const {
    return {{"id", id},
            {"sessionId", "old"},
            {"content", "Delete the old files"},
            {"mode", mode},
            {"createdAt", kThen},
            {"status", status},
            {"workspaceId", "w1"},
            {"workspacePath", project.string()}};
  }
  // The answer as a text, or that of the error.
  std::string ask(const char* command, Json params = JsonObject()) {
    const Json answer = daemon->answer(daemon->call(command, std::move(params)));
    return write_json(answer["error"].is_null() ? answer["result"] : answer["error"]);
  }

  ModelServer model;
  const TemporaryDirectory files;
  const fs::path project = files / "project";
  std::optional<RunningDaemon> daemon;
};

TEST_F(MovingInTest, BeginsNothingAndShowsAllAsItIs) {
  // Whoever looks after what was left does so every few seconds.
  sleep_for(std::chrono::seconds(7));
  EXPECT_EQ(model.requests(), 0U);
  EXPECT_TRUE(fs::is_empty(project));

  EXPECT_THAT(ask("brask_turn_queue_list", {{"sessionId", "old"}}),
              HasSubstr("Delete the old files"));
  EXPECT_THAT(ask("brask_worker_list"), HasSubstr(R"("lastReport":"Paint the fence")"));
  EXPECT_THAT(ask("list_persisted_sessions", {{"workspaceId", "w1"}}), HasSubstr("\"Old\""));
  EXPECT_THAT(ask("load_acp_json_config"), HasSubstr("/no/such/agent"));
  EXPECT_THAT(ask("get_acp_clients"), HasSubstr("mine"));

  // What was switched off under an old name is, and can be switched on.
  const Json standard = {{"agentId", "Standard"}};
  Json profile = daemon->result("get_agent_profile_config", standard);
  EXPECT_THAT(write_json(profile["enabled_tools"]), Not(HasSubstr("WebSearch")));
  EXPECT_THAT(write_json(profile["disabled_user_skills"]), HasSubstr("tea"));
  profile.set("enabled_tools", profile["default_tools"]);
  EXPECT_THAT(ask("set_agent_profile_config", {{"agentId", "Standard"}, {"config", profile}}),
              HasSubstr("successfully"));
  profile = daemon->result("get_agent_profile_config", standard);
  EXPECT_THAT(write_json(profile["enabled_tools"]), HasSubstr("WebSearch"));
  const Json saved = read_json_file<Json>(files / "data/config/app.json").value();
  EXPECT_EQ(saved["written_by_somebody"], 1);

  // The chat goes on with the user's next words, and hears of the job that nobody has ended.
  for (int turn = 0; turn < 4; ++turn) model.reply(text({"Hello again."}));
  EXPECT_THAT(ask("start_dialog_turn", {{"sessionId", "old"},
                                        {"workspacePath", project.string()},
                                        {"userInput", "Where were we?"}}),
              HasSubstr("true"));
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Hello again.");
  EXPECT_THAT(model.request().bytes, HasSubstr("Build (job_1): Brask has ended while it ran"));
}

}  // namespace
}  // namespace brask
