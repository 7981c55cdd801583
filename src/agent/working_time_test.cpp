#include "agent/working_time.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(WorkingTime, StandsStillWhileTheUserIsAsked) {
  EXPECT_TRUE(within_working_time(10s, [] {}));
  EXPECT_FALSE(within_working_time(20ms, [] { sleep_for(1min); }));
  bool has_answer = false;
  EXPECT_FALSE(within_working_time(200ms, [&] {
    {
      const WaitingForUser waiting;
      sleep_for(400ms);
    }
    has_answer = true;
    sleep_for(1min);
  }));
  EXPECT_TRUE(has_answer);
  // The end of all that is around it is not the end of its time.
  EXPECT_FALSE(within(20ms, [] { within_working_time(1min, [] { sleep_for(1min); }); }));
}

}  // namespace
}  // namespace brask
