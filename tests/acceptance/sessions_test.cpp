/*
 * Runs daemons as separate processes on one temporary directory, ends them with SIGKILL and checks
 * what a later or a second daemon makes of the files they leave. The directories go in through the
 * environment, because a RunningDaemon would otherwise keep its data in a directory of its own.
 * The first test follows one unfinished turn from saving to restoring. The second sends changes
 * through two daemons at once, then compares what the survivor answers with the index and the
 * metadata on disk.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include <set>

#include "base/async/wait.h"
#include "base/files/read_file.h"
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
    // Sent with call(), so nobody waits for the answer: the event below is the only sign of
    // progress, and the kill may come before the request is answered.
    daemon.call("save_session_turn",
                {{"turnData", turn}, {"workspacePath", scope["workspacePath"]}});
    // The session was created without a name and takes the first line of what the user said: "Mend
    // the build\nplease" gives "Mend the build".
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
  // The metadata has its own record of the last turn, which must agree with the turn itself.
  const Json stored = daemon.result("load_persisted_session_metadata", {{"sessionId", id}});
  EXPECT_EQ(stored["lastTurn"]["status"], Json("cancelled"));
}

// Two daemons work on the same sessions, and one of them dies again and again.
TEST(Sessions, StayWholeWhateverHappensToOneOfTheirDaemons) {
  const TemporaryDirectory files;
  const std::map<std::string, std::string> environment = {{"BRASK_DATA_DIR", files / "data"},
                                                          {"BRASK_HOME_DIR", files / "home"}};
  constexpr int kSessions = 6;
  RunningDaemon survivor(environment);
  std::vector<std::string> ids;
  for (int i = 0; i < kSessions; ++i) {
    const Json created = survivor.result("create_session", {{"sessionName", "Plan"}});
    ids.emplace_back(created["sessionId"].text().value());
  }
  // Sends requests of all kinds, and gives their ids.
  const auto disturb = [&](RunningDaemon& daemon, const std::string& name, int from) {
    // Eight steps of three requests give 24 ids. `from` keeps the turns apart: in round 2 the
    // survivor saves turns 16 to 23 and the victim 1016 to 1023, while both work on the same six
    // sessions.
    std::set<std::string> sent;
    for (int i = from; i < from + 8; ++i) {
      const std::string& id = ids[static_cast<std::size_t>(i) % ids.size()];
      sent.insert(daemon.call("update_session_title", {{"sessionId", id}, {"title", name}}));
      sent.insert(
          daemon.call(i % 2 == 0 ? "archive_session" : "unarchive_session", {{"sessionId", id}}));
      const Json turn = {{"sessionId", id},
                         {"turnId", name + std::to_string(i)},
                         {"turnIndex", i},
                         {"userMessage", {{"content", "Hello"}}}};
      sent.insert(daemon.call("save_session_turn", {{"turnData", turn}}));
    }
    return sent;
  };
  for (int round = 0; round < 12; ++round) {
    RunningDaemon victim(environment);
    // Waits until the victim answers, so that even the earliest kill hits a daemon that has
    // started.
    victim.result("list_sessions");
    disturb(victim, "victim", 1000 + 8 * round);
    auto sent = disturb(survivor, "survivor", 8 * round);
    // The pause grows from 0 to 77 ms over the rounds, so the kill finds the victim at different
    // points of its work.
    sleep_for(std::chrono::milliseconds(7 * round));
    ::kill(victim.id(), SIGKILL);
    victim.wait();
    while (!sent.empty()) {  // they come in no order
      const Json answer = survivor.next();
      ASSERT_FALSE(answer.is_null());
      // next() gives events too. Without a text id they become "", which isn't in the set, so
      // erase() returns 0 and they are passed over.
      if (sent.erase(std::string(answer["id"].text().value_or("")))) {
        EXPECT_EQ(answer["error"], Json());
      }
    }
  }

  std::map<std::string, std::size_t> turns;
  for (const std::string& id : ids) {
    turns[id] = survivor.result("load_session_turns", {{"sessionId", id}}).array()->size();
  }
  EXPECT_EQ(survivor.result("list_persisted_sessions").array()->size(), ids.size());
  const std::filesystem::path directory = files / "data/sessions/workspaces/default";
  const Json index = parse_json(read_file(directory / "index.json").value());
  EXPECT_EQ(index["sessions"].array()->size(), ids.size());
  for (Json session : *index["sessions"].array()) {
    const std::string id(session["sessionId"].text().value());
    // Set on a copy of the index entry, as metadata.json has to hold 2 here. The comparison then
    // covers all other fields of both files.
    session.set("schema_version", 2);
    EXPECT_EQ(session, parse_json(read_file(directory / id / "metadata.json").value()));
    EXPECT_EQ(session["turnCount"], turns[id]);
  }
}

}  // namespace
}  // namespace brask
