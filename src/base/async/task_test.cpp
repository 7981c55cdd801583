#include "base/async/task.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "base/async/channel.h"
#include "base/async/permits.h"
#include "base/failure.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(Task, GivesItsResultOrItsError) {
  EXPECT_EQ(spawn([] { return 6 * 7; }).join(), 42);
  EXPECT_EQ(*spawn([] { return std::make_unique<int>(3); }).join(), 3);
  EXPECT_THROW(spawn([] { throw Failure("no"); }).join(), Failure);
}

TEST(Task, DroppingItCleansUpAllItStarted) {
  std::atomic<int> running = 0;
  struct Count {
    std::atomic<int>& running;
    explicit Count(std::atomic<int>& running) : running(running) { ++running; }
    ~Count() { --running; }
  };
  {
    const auto task = spawn([&] {
      const Count outer(running);
      const auto inner = spawn([&] {
        const Count count(running);
        sleep_for(Duration::max());
      });
      sleep_for(Duration::max());
    });
    while (running < 2) sleep_for(1ms);
  }
  EXPECT_EQ(running, 0);
}

TEST(Task, LetsGoOfWhatItCapturedBeforeItCountsAsFinished) {
  auto shared = std::make_shared<int>(1);
  auto task = spawn([shared] {});
  wait_for(task.end());
  EXPECT_EQ(shared.use_count(), 1);
}

TEST(TaskGroup, HandsBackEachFinishedTaskOnceAndEndsTheRest) {
  TaskGroup<int> group;
  for (int i = 0; i < 50; ++i) {
    group.spawn([i] {
      sleep_for(i % 5 * 1ms);
      return i;
    });
  }
  int sum = 0;
  while (!group.empty()) sum += wait_for(group.next()).join();
  EXPECT_EQ(sum, 50 * 49 / 2);
  group.spawn([] {
    sleep_for(Duration::max());
    return 0;
  });
}

TEST(Permits, AreTakenOrNotAndComeBack) {
  Permits permits(2);
  auto first = permits.try_take();
  {
    const auto second = permits.try_take();
    EXPECT_TRUE(second);
    EXPECT_FALSE(permits.try_take());
  }
  EXPECT_TRUE(permits.try_take());
}

// Producers, consumers and cancels all at once: every value arrives exactly once.
TEST(Tasks, LoseNothingUnderLoad) {
  constexpr int kProducers = 8, kValues = 5'000;
  Channel<int> channel;
  Channel<int> received;
  TaskGroup<> producers, consumers;
  for (int producer = 0; producer < kProducers; ++producer) {
    producers.spawn([&, producer] {
      for (int i = 0; i < kValues; ++i) channel.send(producer * kValues + i);
    });
  }
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    consumers.spawn([&, patience = random() % 3] {
      // A consumer that is cut short has taken a value or it hasn't.
      within(patience * 100us, [&] {
        while (const auto value = channel.take()) received.send(*value);
      });
    });
  }
  while (!producers.empty()) wait_for(producers.next()).join();
  while (!consumers.empty()) wait_for(consumers.next()).join();
  channel.close();
  while (const auto value = channel.take()) received.send(*value);
  received.close();
  std::vector<int> seen(kProducers * kValues);
  while (const auto value = received.take()) ++seen[static_cast<std::size_t>(*value)];
  EXPECT_EQ(std::ranges::count(seen, 1), kProducers * kValues);
}

}  // namespace
}  // namespace brask
