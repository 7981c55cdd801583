/*
 * Keeps locks held while others queue, give up or run out of time, then checks who gets them next.
 * Where wait_any sets a place against a deadline, its index tells which came first. Keys are
 * checked for independence and, under load, for exact counts.
 */
#include "base/async/fair_mutex.h"

#include <gtest/gtest.h>

#include "base/async/fair_guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(FairMutex, ServesInTheOrderOfArrivalAlsoWhenSomeGiveUp) {
  FairMutex mutex;
  Guarded<std::vector<int>> order;
  Watched<int> arriving(-1);
  std::vector<Task<>> waiting;
  {
    const auto held = mutex.lock();
    for (int i = 0; i < 10; ++i) {
      waiting.push_back(spawn([&, i] {
        // Queues before it reports its arrival, so the tasks stand in line in the order of the
        // loop.
        FairMutex::Place place(mutex);
        arriving.set(i);
        const auto mine = wait_for(place);
        order.lock()->push_back(i);
        sleep_for(1ms);  // it may be held across a wait
      }));
      wait_for(arriving.until(i));
    }
    // Dropping a task cancels it while it waits, so 4 and 0 never reach the push_back.
    waiting[4] = Task<>();
    waiting[0] = Task<>();
  }
  for (auto& task : waiting) {
    if (task) task.join();
  }
  EXPECT_EQ(*order.lock(), (std::vector<int>{1, 2, 3, 5, 6, 7, 8, 9}));
}

TEST(FairMutex, IsOneOfSeveralThingsToWaitFor) {
  FairMutex mutex;
  auto held = mutex.try_lock();
  ASSERT_TRUE(held);
  EXPECT_FALSE(mutex.try_lock());
  EXPECT_EQ(wait_any(FairMutex::Place(mutex), at(after(5ms))).index(), 1u);

  // A place that was called and never taken is passed on.
  std::optional<FairMutex::Place> first(mutex);
  FairMutex::Place second(mutex);
  // Calls the first place, so the mutex stays held though nobody has taken it yet.
  held.reset();
  EXPECT_FALSE(mutex.try_lock());
  EXPECT_FALSE(second.try_take());
  first.reset();
  // The Held in the result ends with this statement, which frees the mutex for the try_lock below.
  EXPECT_EQ(wait_any(at(after(10s)), second).index(), 1u);
  EXPECT_TRUE(mutex.try_lock());
}

TEST(FairGuarded, GivesItsDataToOneAtATime) {
  FairGuarded<std::vector<int>> data(2, 7);
  {
    auto held = data.lock();
    held->push_back(8);
    sleep_for(1ms);  // it may be held across a wait
    EXPECT_FALSE(data.try_lock());
    EXPECT_EQ(wait_any(FairGuarded<std::vector<int>>::Place(data), at(after(5ms))).index(), 1u);
    // Who gets it can give it on, as to a function that ends it.
    const auto others = std::move(held);
    // The moved-from Held has no mutex any more, so only `others` unlocks.
    EXPECT_FALSE(data.try_lock());
  }
  EXPECT_EQ(**data.try_lock(), (std::vector<int>{7, 7, 8}));
}

TEST(KeyedMutex, ExcludesUnderOneKeyOnly) {
  KeyedMutex<std::string> mutexes;
  const auto a = mutexes.lock("a");
  const auto b = mutexes.try_lock("b");
  EXPECT_TRUE(b);
  EXPECT_FALSE(mutexes.try_lock("a"));
  EXPECT_EQ(wait_any(KeyedMutex<std::string>::Place(mutexes, "a"), at(after(5ms))).index(), 1u);
}

TEST(KeyedMutex, CountsRightUnderLoad) {
  KeyedMutex<int> mutexes;
  std::array<int, 3> counts{};
  TaskGroup<> group;
  for (int task = 0; task < 12; ++task) {
    group.spawn([&, task] {
      for (int i = 0; i < 500; ++i) {
        const auto held = mutexes.lock(task % 3);
        // Each key serves 4 of the 12 tasks, 500 times each, which makes 2000. The counts are
        // plain ints, so the lock alone keeps increments from getting lost.
        ++counts[static_cast<std::size_t>(task % 3)];
      }
    });
  }
  while (!group.empty()) wait_for(group.next()).join();
  EXPECT_EQ(counts, (std::array{2000, 2000, 2000}));
}

}  // namespace
}  // namespace brask
