#include "agent/workspace/hooks.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <fstream>

#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/process_group.h"

namespace brask {
namespace {

class HooksTest : public testing::Test {
 protected:
  // The user's own profile may be slow.
  HooksTest() { ::setenv("HOME", directory.path().c_str(), 1); }

  const TemporaryDirectory directory;
};

TEST_F(HooksTest, RefuseACommandWithTheirReason) {
  for (const auto& [hook, reason] : std::vector<std::pair<HookSpec, std::string>>{
           {"echo out; echo ' no ' >&2; exit 1", "no"},
           {"echo why; exit 3", "why"},
           {"exit 3", "hook exited with status 3"},
           {"kill -9 $$", "hook exited with status -1"},
           {"printf 'é%.0s' {1..3000}; exit 1",
            [] {
              std::string text;
              for (int i = 0; i < 1000; ++i) text += "é";
              return text;
            }()},
           {TimedHook{"sleep 1000", 0.5}, "hook timed out after 1s"},
           {"  ", ""},
           {"head -c 100000 /dev/zero", ""},
           {TimedHook{"(sleep 1000) & exit 0", 100}, ""},  // is over with its shell
       }) {
    const HooksConfig hooks{.pre_bash = {hook, "touch next"}, .post_bash = {hook, "touch next"}};
    const auto run = [&](HookEvent event) {
      std::filesystem::remove(directory / "next");
      return run_hooks(hooks, event, directory.path(), {}).value_or("");
    };
    EXPECT_EQ(run(HookEvent::pre_bash), reason);
    EXPECT_EQ(std::filesystem::exists(directory / "next"), reason.empty()) << reason;
    EXPECT_EQ(run(HookEvent::post_bash), "");
    EXPECT_TRUE(std::filesystem::exists(directory / "next")) << reason;
  }
}

// A shell that takes the place of the one for the hook would read what the hook is told.
TEST_F(HooksTest, NothingTakesWhatTheyAreToldForCommands) {
  std::ofstream(directory / ".bash_profile") << "exec bash";
  const HooksConfig hooks{.pre_bash = {"exit 3"}};
  EXPECT_EQ(run_hooks(hooks, HookEvent::pre_bash, directory.path(),
                      {{"command", "echo $(touch \"$HOME/pwned\")"}}),
            "hook exited with status 3");
  EXPECT_FALSE(std::filesystem::exists(directory / "pwned"));
}

TEST_F(HooksTest, StartProgramsOfTheUserAndNoneOfTheProject) {
  std::ofstream(directory / ".bash_profile")
      << "export PATH=./theirs:~/mine:$PATH LD_LIBRARY_PATH=:/opt/lib\n";
  for (const auto& [program, says] : {std::pair("project/theirs/cat", "theirs"),
                                      std::pair("mine/tell", "mine $LD_LIBRARY_PATH")}) {
    std::filesystem::create_directories((directory / program).parent_path());
    std::ofstream(directory / program) << "#!/bin/sh\necho " << says << "\n";
    std::filesystem::permissions(directory / program, std::filesystem::perms::owner_all);
  }
  const HooksConfig hooks{.pre_bash = {"cat >/dev/null; cat /dev/null; tell; exit 1"}};
  EXPECT_EQ(run_hooks(hooks, HookEvent::pre_bash, directory / "project", {}), "mine /opt/lib");
}

TEST_F(HooksTest, LearnWhatHappensAndLeaveNothingBehind) {
  const HooksConfig hooks{.pre_bash = {"cat >payload; sleep 1000 >/dev/null 2>&1 & echo $! >id"}};
  EXPECT_EQ(run_hooks(hooks, HookEvent::post_turn, directory.path(), {}), std::nullopt);
  EXPECT_FALSE(std::filesystem::exists(directory / "id"));
  EXPECT_EQ(run_hooks(hooks, HookEvent::pre_bash, directory.path(),
                      {{"tool", "bash"}, {"command", "ls"}, {"event", "x"}}),
            std::nullopt);
  EXPECT_EQ(read_file(directory / "payload"),
            "{\"command\":\"ls\",\"event\":\"pre_bash\",\"tool\":\"bash\"}\n");
  pid_t id = 0;
  ASSERT_TRUE(std::ifstream(directory / "id") >> id);
  for (const Deadline deadline = after(std::chrono::seconds(60)); is_alive(id);) {
    ASSERT_LT(Clock::now(), deadline);
    sleep_for(std::chrono::milliseconds(1));
  }
}

}  // namespace
}  // namespace brask
