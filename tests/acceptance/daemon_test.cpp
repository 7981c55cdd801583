/*
 * Runs the daemon as a process of its own and checks how it starts, answers and ends. A test sends
 * a request with call and later picks out its answer by the id it got, or does both at once with
 * result. A null line means that the output has ended, after which wait tells how the process did.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <set>

#include "running_daemon.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(Daemon, GreetsAnswersAndEndsWithItsInput) {
  RunningDaemon daemon;
  const Json greeting = daemon.next();
  EXPECT_EQ(greeting["params"]["event"], "brask://daemon-ready");
  const Json& payload = greeting["params"]["payload"];
  EXPECT_EQ(payload["pid"], daemon.id());
  const auto& commands = *payload["commands"].array();
  EXPECT_THAT(commands, testing::Contains(Json("daemon_ping")));
  EXPECT_TRUE(std::ranges::is_sorted(commands, {}, [](const Json& name) { return *name.text(); }));

  EXPECT_EQ(daemon.result("daemon_ping")["pong"], true);
  EXPECT_EQ(daemon.result("get_app_version"), "1.2.0");
  daemon.call("daemon_emit_test_event", {{"event", "test://x"}, {"payload", 7}});
  EXPECT_EQ(daemon.event("test://x"), 7);

  // What was asked before the end is still answered.
  const std::string last =
      daemon.call("run_system_command", {{"command", "sleep"}, {"args", JsonArray{"0.2"}}});
  daemon.close_input();
  EXPECT_EQ(daemon.answer(last)["result"]["exitCode"], 0);
  // Nothing may follow the last answer.
  EXPECT_EQ(daemon.next(), Json());
  EXPECT_EQ(daemon.wait().code, 0);
}

TEST(Daemon, StaysAnswerableWhenItIsBusyAndEndsWithinSeconds) {
  RunningDaemon daemon;
  std::set<std::string> running;
  // These take up all the places for commands, so the next command is refused with -32001 while a
  // ping still gets through.
  for (int i = 0; i < 32; ++i) {
    running.insert(
        daemon.call("run_system_command", {{"command", "sleep"}, {"args", JsonArray{"1000"}}}));
  }
  EXPECT_EQ(daemon.answer(daemon.call("get_app_version"))["error"]["code"], -32001);
  EXPECT_EQ(daemon.result("daemon_ping")["pong"], true);
  // There is nothing to cancel, but the request got a place.
  const Json cancelled = daemon.answer(
      daemon.call("cancel_dialog_turn", {{"sessionId", "none"}, {"dialogTurnId", "none"}}));
  EXPECT_NE(cancelled["error"]["code"], -32001);

  const Deadline start = Clock::now();
  EXPECT_EQ(daemon.result("daemon_shutdown")["shuttingDown"], true);
  for (Json line = daemon.next(); !line.is_null(); line = daemon.next()) {
    if (line["params"]["event"] == "brask://daemon-shutdown") continue;
    EXPECT_EQ(line["error"]["message"], "Daemon is shutting down");
    // An id can be erased once only, so a second answer to the same request would give 0 here.
    EXPECT_EQ(running.erase(std::string(line["id"].text().value_or(""))), 1u);
  }
  EXPECT_THAT(running, testing::IsEmpty());
  EXPECT_EQ(daemon.wait().code, 0);
  // The commands would sleep for 1000 s, so the daemon can't have waited for them.
  EXPECT_LT(Clock::now() - start, 60s);
}

TEST(Daemon, EndsWhenWhoStartedItIsGone) {
  Child shell({.program = "sleep", .arguments = {"1000"}});
  RunningDaemon daemon({{"BRASK_PARENT_PID", std::to_string(shell.id())}});
  EXPECT_EQ(daemon.result("daemon_ping")["pong"], true);
  ::kill(shell.id(), SIGKILL);
  // A killed child keeps its process id until it is waited for.
  shell.wait();
  const Json farewell = daemon.event("brask://daemon-shutdown");
  EXPECT_EQ(farewell, Json({{"parentPid", shell.id()}, {"reason", "parent_exited"}}));
  EXPECT_EQ(daemon.wait().code, 0);
}

// As systems do that shut down.
TEST(Daemon, EndsInOrderWhenItIsAskedTo) {
  RunningDaemon daemon;
  daemon.event("brask://daemon-ready");
  ::kill(daemon.id(), SIGTERM);
  while (!daemon.next().is_null()) {
  }
  EXPECT_TRUE(daemon.wait().success());
}

TEST(Daemon, EndsWhenNobodyReadsIt) {
  RunningDaemon daemon;
  daemon.next();
  daemon.stop_reading();
  // The answer to this finds no reader, which ends the daemon with code 1.
  daemon.call("daemon_ping");
  EXPECT_EQ(daemon.wait().code, 1);
}

}  // namespace
}  // namespace brask
