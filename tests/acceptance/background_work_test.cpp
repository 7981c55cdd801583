// What goes on in the background: jobs of agents, items, and prompts by the clock.
#include <gmock/gmock.h>

#include "base/process/process_group.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

struct BackgroundWorkTest : ChatTest {
  ScriptedReply start_job(const std::string& command) {
    return tool_call(
        "1", "CallDeferredTool",
        {{"name", "job_start"}, {"arguments", {{"title", "Build"}, {"command", command}}}});
  }
};

TEST_F(BackgroundWorkTest, WakesAnAgentWhenItsJobIsDone) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  model.reply(start_job("sleep 1; echo finished $((40 + 2))"));
  model.reply(text({"It runs"}));
  model.reply(text({"It's built"}));
  ask("Build it");
  EXPECT_EQ(final_text(), "It runs");
  EXPECT_EQ(final_text(), "It's built");
  model.request();
  model.request();
  EXPECT_THAT(model.request().bytes, HasSubstr("finished 42"));
  EXPECT_EQ(model.requests(), 3U);
}

TEST_F(BackgroundWorkTest, LeavesNothingBehindOfTheJobsOfADeadDaemon) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  model.reply(start_job("echo $$; exec sleep 1000"));
  model.reply(text({"It runs"}));
  ask("Build it");
  EXPECT_EQ(final_text(), "It runs");
  std::string line;
  while (line.empty()) {
    const Json jobs = daemon->result("brask_bg_job_list");
    line = (*jobs.array())[0]["lastOutputLine"].text().value_or("");
  }
  start();
  const Json jobs = daemon->result("brask_bg_job_list", {{"sessionId", session}});
  ASSERT_EQ(jobs.array()->size(), 1U);
  const Json& job = (*jobs.array())[0];
  EXPECT_EQ(job["status"], "failed");
  EXPECT_EQ(daemon->result("brask_bg_job_read", {{"jobId", job["id"]}})["tailLines"],
            JsonArray{line});
  while (is_alive(std::stoi(line))) sleep_for(std::chrono::milliseconds(10));
}

}  // namespace
}  // namespace brask
