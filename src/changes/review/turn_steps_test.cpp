#include "changes/review/turn_steps.h"

#include <gtest/gtest.h>

#include "base/time/wall_clock.h"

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

}  // namespace
}  // namespace brask
