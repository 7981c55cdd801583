#include "agent/turn/input_queue.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

std::string follow_ups(DualInputQueue& queue) {
  std::string texts;
  while (const auto next = queue.pop_follow_up(queue.cancel_epoch())) texts += next->text;
  return texts;
}

TEST(DualInputQueue, KeepsWhatATurnDidNotGetTo) {
  DualInputQueue queue;
  EXPECT_FALSE(queue.try_push_steering("early"));
  queue.open_steering();
  EXPECT_TRUE(queue.try_push_follow_up("c"));
  EXPECT_TRUE(queue.try_push_steering("a"));
  EXPECT_TRUE(queue.try_push_steering("b"));
  queue.close_steering(true);
  EXPECT_FALSE(queue.try_push_steering("late"));
  EXPECT_EQ(follow_ups(queue), "abc");

  queue.open_steering();
  EXPECT_TRUE(queue.try_push_steering("lost"));
  queue.close_steering(false);
  EXPECT_FALSE(queue.has_input());
}

TEST(DualInputQueue, CancelsAlsoWhatHasNotBegun) {
  DualInputQueue queue;
  const auto accepted = queue.cancel_epoch();
  const CancelToken running = queue.begin_turn(accepted);
  queue.open_steering();
  EXPECT_TRUE(queue.try_push_follow_up("next"));
  queue.cancel();
  EXPECT_TRUE(running.cancelled());
  EXPECT_FALSE(queue.has_input());
  EXPECT_TRUE(queue.begin_turn(accepted).cancelled());
  EXPECT_FALSE(queue.begin_turn(queue.cancel_epoch()).cancelled());

  // Said after the cancel, but not to the turn that was cancelled.
  queue.open_steering();
  EXPECT_TRUE(queue.try_push_follow_up("later"));
  EXPECT_FALSE(queue.pop_follow_up(accepted));
}

}  // namespace
}  // namespace brask
