#include "changes/undo/turn_steps.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/async/wait.h"
#include "base/files/change_time.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/time/wall_clock.h"
#include "changes/undo/file_state.h"
#include "changes/undo/user_writes.h"

namespace brask {
namespace {

// What was cut off by the end of a daemon may have lasted until the next one began, but not longer:
// whatever changes later is somebody else's doing.
TEST(TurnSteps, OfADeadDaemonHaveAnEnd) {
  constexpr std::uint64_t kLongAgo = 1'700'000'000'000;
  TurnSteps all{"chat", {{.turn_id = "cut off", .begun_at_ms = kLongAgo}}};
  const std::uint64_t end = all.steps.front().end();
  EXPECT_GT(end, kLongAgo);

  const auto now = static_cast<std::uint64_t>(unix_milliseconds());
  all.add({.turn_id = "running", .begun_at_ms = now});
  EXPECT_EQ(all.steps[0].lost_at_ms, end);
  EXPECT_EQ(all.steps[1].lost_at_ms, 0);

  all.steps[0].lost_at_ms = kLongAgo + 1;  // by a daemon between that one and this one
  all.note_lost();
  EXPECT_EQ(all.steps[0].end(), kLongAgo + 1);
}

// Whatever another chat writes meanwhile would count as its own: its command may have begun long
// ago, in another window, and the user may have deleted the chat since.
TEST(TurnSteps, AreKnownAsLongAsTheirToolRunsAndAfterTheirChat) {
  const TemporaryDirectory review;
  TurnSteps{"chat", {{.turn_id = "turn", .begun_at_ms = 1'700'000'000'000}}}.save(review.path());
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  const std::uint64_t later = change_time_from_now();
  {
    const FileLock running = note_running(review.path(), "chat");
    auto steps = TurnSteps::read_since(review.path(), later);
    ASSERT_EQ(steps.size(), 1);
    EXPECT_GE(steps[0].steps[0].end(), later);
    steps[0].note_lost();
    EXPECT_EQ(steps[0].steps[0].lost_at_ms, 0);
  }
  EXPECT_TRUE(TurnSteps::read_since(review.path(), later).empty());
  TurnSteps::retire(review.path(), "chat");
  EXPECT_EQ(TurnSteps::read_since(review.path(), 0).size(), 1);
}

// An editor may save one file each second, for hours.
TEST(UserWrites, OfOneFileLeaveRoomForThoseOfOthers) {
  const TemporaryDirectory files;
  UserWrites writes(files / "writes.json");
  const auto save = [&](const char* name, int text) {
    const auto writing = writes.begin({files / name});
    std::ofstream(files / name) << text;
  };
  save("once", 0);
  for (int text = 0; text < 150; ++text) save("often", text);
  const auto steps = writes.since(0).steps;
  EXPECT_EQ(steps.size(), 101);
  EXPECT_EQ(steps.front().file_path, files / "once");
  EXPECT_EQ(steps.back().after, digest_at(files / "often"));
}

TEST(UserWrites, ByCommandsMayBeAnywhereInTheWorkingTree) {
  const TestRepository project;
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  const std::uint64_t begun = now_ms();
  project.write("part/file", "1");
  UserWrites writes(project / "writes.json");
  writes.add_command(project / "part", begun, now_ms());
  EXPECT_EQ(writes.since(0).steps.at(0).directory, project.path());
}

}  // namespace
}  // namespace brask
