#include <gtest/gtest.h>
#include <signal.h>

#include "running_daemon.h"

namespace brask {
namespace {

// A turn is saved again and again while it runs. Whoever opens the session after a crash
// finds what there was of it, and that it has ended.
TEST(Sessions, ATurnSurvivesTheDaemonsSuddenEndAndIsSettled) {
  const TemporaryDirectory files;
  const std::map<std::string, std::string> environment = {{"BRASK_DATA_DIR", files / "data"},
                                                          {"BRASK_HOME_DIR", files / "home"}};
  const Json scope = {{"workspacePath", files.path().string()}};
  std::string id;
  {
    RunningDaemon daemon(environment);
    const Json created = daemon.result("create_session", scope);
    id = created["sessionId"].text().value();
    const Json turn = {
        {"sessionId", id},
        {"turnId", "t1"},
        {"turnIndex", 0},
        {"status", "inprogress"},
        {"userMessage", {{"id", "u1"}, {"content", "Mend the build\nplease"}}},
        {"modelRounds",
         JsonArray{{{"id", "r1"},
                    {"textItems", JsonArray{{{"id", "x1"}, {"content", "I'll look"}}}},
                    {"status", "inprogress"}}}}};
    daemon.call("save_session_turn",
                {{"turnData", turn}, {"workspacePath", scope["workspacePath"]}});
    EXPECT_EQ(daemon.event("agentic://session-created")["sessionName"], Json("Mend the build"));
    ::kill(daemon.id(), SIGKILL);
    daemon.wait();
  }
  RunningDaemon daemon(environment);
  const Json restored = daemon.result("restore_session_with_turns", {{"sessionId", id}});
  EXPECT_EQ(restored["session"]["sessionName"], Json("Mend the build"));
  ASSERT_EQ(restored["turns"].array()->size(), 1);
  const Json& turn = restored["turns"].array()->front();
  EXPECT_EQ(turn["status"], Json("cancelled"));
  EXPECT_EQ(turn["finishReason"], Json("interrupted"));
  const Json& round = turn["modelRounds"].array()->front();
  EXPECT_EQ(round["textItems"].array()->front()["content"], Json("I'll look"));
  const Json stored = daemon.result("load_persisted_session_metadata", {{"sessionId", id}});
  EXPECT_EQ(stored["lastTurn"]["status"], Json("cancelled"));
}

}  // namespace
}  // namespace brask
