// Several windows of one user: each has a daemon, and all work with the same data.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <fstream>
#include <sstream>

#include "base/git/test_repository.h"
#include "base/net/reserved_port.h"
#include "base/test_file.h"
#include "running_daemon.h"

namespace brask {
namespace {

// Runs two daemons on the same data and home directories and checks that what is done through one
// takes effect in the other. Most tests act through the second and then look at the first: at its
// events, its answers, or the processes on the machine. Where no event tells that the other daemon
// has caught up, they ask again until a limit is reached. The directories are declared before the
// daemons, so they are destroyed after them.
struct WindowsTest : testing::Test {
  const TemporaryDirectory files;
  const std::map<std::string, std::string> places{{"BRASK_DATA_DIR", files / "data"},
                                                  {"BRASK_HOME_DIR", files / "home"}};
  std::optional<RunningDaemon> first{std::in_place, places};
  RunningDaemon second{places};

  // Else the first one may not be there yet when the second does something.
  void SetUp() override { first->result("get_opened_workspaces"); }
};

TEST_F(WindowsTest, ShowTheSameLists) {
  const Json item = second.result("brask_item_create", {{"title", "Paint"}})["id"];
  EXPECT_TRUE(item.text());
  EXPECT_THAT(write_json(first->event("brask://item-updated")),
              testing::HasSubstr(std::string(item.text().value_or("none"))));
  const Json chat = second.result("create_session", {{"sessionName", "Chat"}})["sessionId"];
  second.result("update_session_title", {{"sessionId", chat}, {"title", "Tea"}});
  EXPECT_EQ(first->event("session_title_generated")["title"], "Tea");
  const Json profile =
      second.result("fingerprint_browser_upsert_profile", {{"name", "Work"}})["id"];
  // Takes away the event that saving the profile has caused. Otherwise the next wait could be met
  // by it, and the test would pass even if the deletion were not told.
  first->event("config://changed");
  second.result("fingerprint_browser_delete_profile", {{"profileId", profile}});
  EXPECT_EQ(first->event("config://changed")["path"], "ai.fingerprint_browser");
  // No connection "c" was made here; the deletion is told to the other window all the same.
  second.result("ssh_delete_connection", {{"connectionId", "c"}});
  first->event("ssh://connections-changed");
  second.result("reset_token_usage");
  first->event("token_usage://reset");
  const TestRepository project;
  project.write("a", "1");
  second.result("git_add_files",
                {{"repositoryPath", project.path().string()}, {"files", JsonArray{"a"}}});
  EXPECT_EQ(first->event("worktree://changed")["projectWorkspacePath"], project.path().string());
}

TEST_F(WindowsTest, SpeakTheSameLanguage) {
  second.result("set_config", {{"path", "app.language"}, {"value", "en-US"}});
  const auto speaks_english = [&] {
    const Json modes = first->result("brask_kernel_list_presets");
    return write_json(modes).find("The usual choice for daily work") != std::string::npos;
  };
  // The first daemon learns of the language in its own time, so this asks again every 20 ms for up
  // to 60 seconds. The check after the loop asks once more and decides.
  for (const Deadline latest = after(std::chrono::seconds(60));
       !speaks_english() && Clock::now() < latest;) {
    sleep_for(std::chrono::milliseconds(20));
  }
  EXPECT_TRUE(speaks_english());
}

// Else an agent in one would go on with what the user has stopped in the other.
TEST_F(WindowsTest, StartAndStopMcpServersTogether) {
  const Json server = {{"serverId", "s"}};
  // The server id stays "s" and only the diary's path differs. That path stands in the command
  // line of the process, so it shows which of the descriptions a process was started from.
  const auto described = [&](const char* place) {
    Json request = server;
    request.set("autoStart", true);
    request.set("command", "python3");
    request.set("args", JsonArray{test_file("stand_ins/mcp_server/mcp_server.py"), "--diary",
                                  (files / place).string()});
    return request;
  };
  const auto count_is = [&](const char* place, int wanted) {
    // No count can be -1, so the loop looks at the processes at least once, also when none are
    // wanted.
    int count = -1;
    for (const Deadline latest = after(std::chrono::seconds(50));
         count != wanted && Clock::now() < latest; sleep_for(std::chrono::milliseconds(20))) {
      count = 0;
      // With an error code the constructor doesn't throw if /proc can't be opened; the loop then
      // has no entries, and the count stays 0.
      std::error_code gone;
      for (const auto& process : std::filesystem::directory_iterator("/proc", gone)) {
        std::ostringstream line;  // it takes also what ends meanwhile
        line << std::ifstream(process.path() / "cmdline").rdbuf();
        count += line.str().find(files / place) != std::string::npos;
      }
    }
    return count == wanted;
  };
  second.result("add_mcp_server", described("test"));
  second.result("start_mcp_server", server);
  // One process for each of the two daemons, though only the second was told to start the server.
  EXPECT_TRUE(count_is("test", 2));
  second.result("update_mcp_server", described("production"));
  second.result("restart_mcp_server", server);
  EXPECT_TRUE(count_is("test", 0));
  EXPECT_TRUE(count_is("production", 2));
  second.result("update_mcp_server", described("later"));
  // This too must replace what runs by the new description, in both daemons, as the restart did
  // above.
  second.result("initialize_mcp_servers");
  EXPECT_TRUE(count_is("production", 0));
  EXPECT_TRUE(count_is("later", 2));
  first->result("stop_mcp_server", server);
  EXPECT_TRUE(count_is("later", 0));
  EXPECT_EQ(second.result("get_mcp_server_status", server), "Stopped");
}

TEST_F(WindowsTest, TakeOverFromEachOther) {
  const auto listens = [](RunningDaemon& window) {
    return window.result("desktop_external_control")["listening"] == true;
  };
  const ReservedPort port;
  second.result("desktop_external_control",
                {{"operation", "setEnabled"}, {"enabled", true}, {"port", port.number()}});
  EXPECT_TRUE(listens(*first));
  EXPECT_TRUE(listens(second));
  ::kill(first->id(), SIGKILL);
  // SIGKILL leaves the first daemon no chance to hand anything over, so the second must notice by
  // itself. 600 tries with 50 ms between them give it at least 30 seconds.
  for (int tries = 0; !listens(second); ++tries) {
    ASSERT_LT(tries, 600) << "nobody listens any more";
    sleep_for(std::chrono::milliseconds(50));
  }
}

// A third one has died while a chat went back.
TEST_F(WindowsTest, TakeBackWhatOneHasLeftHalfDone) {
  const std::filesystem::path work = files / "work",
                              journals = files / "data/rollback-transactions";
  std::filesystem::create_directories(work);
  std::filesystem::create_directories(journals);
  // Written before the journal that refers to it: both daemons are running already and may act on
  // the journal as soon as it is there. The 1 in the name is the journal's id.
  std::ofstream(work / ".brask-rollback-1-0") << "his";
  std::ofstream(journals / "1.pending")
      << write_json({{"id", "1"},
                     {"session_dir", (files / "sessions/s").string()},
                     {"session_id", "s"},
                     {"files", JsonArray{Json(JsonArray{(work / "notes").string(), true})}},
                     {"workspace", work.string()}});
  // No request is sent here, so a daemon has to find the journal unasked. The file must come back
  // under its own name, and the one that was set aside must be gone.
  for (int tries = 0; !std::filesystem::exists(work / "notes"); ++tries) {
    ASSERT_LT(tries, 600) << "the file is gone";
    sleep_for(std::chrono::milliseconds(50));
  }
  EXPECT_FALSE(std::filesystem::exists(work / ".brask-rollback-1-0"));
}

}  // namespace
}  // namespace brask
