/*
 * Checks what receivers of a ring read when they are slow or late or the sender is gone, and when
 * values are let go. Most tests use one thread and try_take(), which doesn't wait, so that each
 * result is exact; in the last one receivers come and go in other tasks during the sends.
 */
#include "base/async/broadcast.h"

#include <gtest/gtest.h>

#include "base/async/task.h"

namespace brask {
namespace {

using Ints = Broadcast<int>;

// "1", "lost 3", "closed", or "nothing".
std::string take(Ints::Receiver& receiver) {
  const auto received = receiver.try_take();
  if (!received) return "nothing";
  if (const auto* lagged = std::get_if<Ints::Lagged>(&*received)) {
    return "lost " + std::to_string(lagged->lost);
  }
  if (std::holds_alternative<Ints::Closed>(*received)) return "closed";
  return std::to_string(*std::get<0>(*received));
}

TEST(Broadcast, TellsASlowReceiverWhatItMissed) {
  auto sender = std::make_optional<Ints>(4096);
  sender->send(-1);  // to nobody
  auto slow = sender->subscribe();
  EXPECT_EQ(take(slow), "nothing");
  for (int i = 0; i < 5000; ++i) sender->send(i);
  auto late = sender->subscribe();
  // The -1 took no place in the ring, so each value equals its position, and 5000 - 4096 = 904 are
  // overwritten.
  EXPECT_EQ(take(slow), "lost 904");
  for (int i = 904; i < 4999; ++i) ASSERT_EQ(take(slow), std::to_string(i));
  // Keeps the ring open when the first handle goes: the last read gives "nothing", not "closed".
  const Ints copy = *sender;
  sender.reset();
  copy.send(7);
  EXPECT_EQ(take(late), "7");
  EXPECT_EQ(take(slow), "4999");
  EXPECT_EQ(take(slow), "7");
  EXPECT_EQ(take(slow), "nothing");
}

TEST(Broadcast, ClosesWithItsLastSenderOnceAllIsRead) {
  // A capacity of 0 is rounded up to one slot.
  auto sender = std::make_optional<Ints>(0);
  auto receiver = sender->subscribe();
  sender->send(1);
  sender.reset();
  EXPECT_EQ(take(receiver), "1");
  EXPECT_EQ(take(receiver), "closed");
}

// However large it was, and however long the ring.
TEST(Broadcast, KeepsNothingThatEverybodyHasSeen) {
  const Broadcast<std::shared_ptr<int>> sender(64);
  auto one = sender.subscribe();
  auto another = std::make_optional(sender.subscribe());
  const auto value = std::make_shared<int>(1);
  sender.send(value);
  one.try_take();
  // One is value itself, the other the copy in the ring that the second receiver hasn't read.
  EXPECT_EQ(value.use_count(), 2);
  another.reset();
  EXPECT_EQ(value.use_count(), 1);
}

// Values are let go while nothing is locked: their ends may use the ring again.
TEST(Broadcast, LetsValuesSendOthers) {
  struct Last {
    const Broadcast<std::shared_ptr<Last>>* ring;
    ~Last() { ring->send(nullptr); }
  };
  const Broadcast<std::shared_ptr<Last>> sender(2);
  auto receiver = std::make_optional(sender.subscribe());
  const auto other = sender.subscribe();
  // The third send pushes out the first value, whose end sends a nullptr, which pushes out the
  // second in turn. If values ended under the lock, the same thread would lock the ring twice.
  for (int i = 0; i < 4; ++i) sender.send(std::make_shared<Last>(&sender));
  receiver->try_take();
  receiver.reset();
}

TEST(Broadcast, ReachesReceiversThatComeAndGo) {
  const Ints sender(32);
  std::atomic<bool> stop = false;
  TaskGroup<> receivers;
  for (int i = 0; i < 4; ++i) {
    receivers.spawn([&] {
      while (!stop) {
        auto receiver = sender.subscribe();
        int last = -1;
        for (int reads = 0; reads < 50 && !stop; ++reads) {
          const auto received = receiver.try_take();
          // Index 0 is a value; a loss or nothing just uses up a read. Numbers may jump, but must
          // rise.
          if (!received || received->index() != 0) continue;
          EXPECT_GT(*std::get<0>(*received), last);
          last = *std::get<0>(*received);
        }
      }
    });
  }
  for (int i = 0; i < 20'000; ++i) sender.send(i);
  stop = true;
  while (!receivers.empty()) wait_for(receivers.next()).join();
}

}  // namespace
}  // namespace brask
