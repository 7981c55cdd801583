#include "base/async/fair_mutex.h"

#include <gtest/gtest.h>

#include "base/async/task.h"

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
        arriving.set(i);
        const auto mine = mutex.lock();
        order.lock()->push_back(i);
        sleep_for(1ms);  // it may be held across a wait
      }));
      wait_for(arriving.until(i));
      sleep_for(2ms);  // for the last step into the queue
    }
    waiting[4] = Task<>();
    waiting[0] = Task<>();
  }
  for (auto& task : waiting) {
    if (task) task.join();
  }
  EXPECT_EQ(*order.lock(), (std::vector<int>{1, 2, 3, 5, 6, 7, 8, 9}));
}

TEST(KeyedMutex, ExcludesUnderOneKeyOnly) {
  KeyedMutex<std::string> mutexes;
  const auto a = mutexes.lock("a");
  const auto b = mutexes.lock("b");
  EXPECT_FALSE(within(5ms, [&] { (void)mutexes.lock("a"); }));
}

TEST(KeyedMutex, CountsRightUnderLoad) {
  KeyedMutex<int> mutexes;
  std::array<int, 3> counts{};
  TaskGroup<> group;
  for (int task = 0; task < 12; ++task) {
    group.spawn([&, task] {
      for (int i = 0; i < 500; ++i) {
        const auto held = mutexes.lock(task % 3);
        ++counts[static_cast<std::size_t>(task % 3)];
      }
    });
  }
  while (!group.empty()) wait_for(group.next()).join();
  EXPECT_EQ(counts, (std::array{2000, 2000, 2000}));
}

}  // namespace
}  // namespace brask
