#include <gmock/gmock.h>

#include <set>
#include <string>

#include "moving_in_fixture.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

std::set<std::string> names_in(const fs::path& directory) {
  std::set<std::string> names;
  for (const auto& entry : fs::recursive_directory_iterator(directory)) {
    names.insert(entry.path().filename());
  }
  return names;
}

TEST_F(MovingInTest, BeginsNothingAndShowsAllAsItIs) {
  // Whoever looks after what was left does so every few seconds.
  sleep_for(std::chrono::seconds(7));
  EXPECT_EQ(model.requests(), 0U);
  EXPECT_EQ(names_in(project), names_in(EARLIER_DATA "/project"));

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
  EXPECT_EQ(saved(data / "config/app.json")["written_by_somebody"], 1);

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
