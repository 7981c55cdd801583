/*
 * Checks when the queue takes input and which turns a cancel reaches, all from one thread.
 */
#include "agent/turn/input_queue.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

// A turn ends with nothing unread, and nobody else's words get into it.
TEST(DualInputQueue, TakesWhatTheRunningTurnCanStillRead) {
  DualInputQueue queue;
  EXPECT_FALSE(queue.try_push_steering("early"));
  queue.open_steering();
  EXPECT_TRUE(queue.try_push_steering("a"));
  EXPECT_EQ(queue.drain_steering(true).size(), 1u);
  // The drain before this had something to give, so even with `may_end` it left steering open; the
  // empty one below closes it.
  EXPECT_TRUE(queue.try_push_steering("b"));
  EXPECT_EQ(queue.drain_steering().size(), 1u);
  EXPECT_TRUE(queue.drain_steering(true).empty());
  EXPECT_FALSE(queue.try_push_steering("late"));

  queue.begin_turn(queue.cancel_epoch());
  queue.open_steering();
  EXPECT_TRUE(queue.try_push_steering("unread"));
  queue.cancel();
  EXPECT_FALSE(queue.try_push_steering("after the stop"));
  EXPECT_EQ(queue.close_steering().size(), 1u);
}

TEST(DualInputQueue, CancelsAlsoWhatHasNotBegun) {
  DualInputQueue queue;
  const auto accepted = queue.cancel_epoch();
  const CancelToken running = queue.begin_turn(accepted);
  queue.cancel();
  EXPECT_TRUE(running.cancelled());
  // The cancel took the epoch from 0 to 1: a turn that brings 0 starts cancelled, one that brings
  // 1 doesn't.
  EXPECT_TRUE(queue.begin_turn(accepted).cancelled());
  EXPECT_FALSE(queue.begin_turn(queue.cancel_epoch()).cancelled());
}

}  // namespace
}  // namespace brask
