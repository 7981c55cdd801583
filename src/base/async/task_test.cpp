/*
 * Runs tasks, groups and permits on real threads and checks them through counters that the tasks
 * raise and destructors lower. Tasks that must not end by themselves sleep for Duration::max(), so
 * it takes the cancel from a dropped handle or group to end them. Those counters are read right
 * after the owner's scope closes, with no further wait, because the owner's destructor joins.
 */
#include "base/async/task.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <system_error>

#include "base/async/permits.h"
#include "base/async/watched.h"
#include "base/failure_of.h"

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
      // Declared before inner, so it is destroyed only after inner's handle has cancelled and
      // joined the nested task.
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
  // The handle still holds the task's state here; the count is 1 because work() destroys the
  // function before finished is set.
  EXPECT_EQ(shared.use_count(), 1);
}

// An object that holds its task, and lives as long as the task uses it.
TEST(Task, MayDropItsOwnHandle) {
  struct Service {
    std::shared_ptr<Watched<bool>> gone = std::make_shared<Watched<bool>>();
    Watched<bool> go_on;
    Task<> task;
    ~Service() { gone->set(true); }
  };
  auto service = std::make_shared<Service>();
  const auto gone = service->gone;
  service->task = spawn([service] { wait_for(service->go_on.until(true)); });
  service->go_on.set(true);
  service.reset();
  EXPECT_TRUE(within(10s, [&] { wait_for(gone->until(true)); }));
}

TEST(Task, CantWaitForItself) {
  Task<> task;
  // The new thread may run before the assignment to task is done, so it holds off join() until
  // this is set.
  Watched<bool> placed;
  task = spawn([&] {
    wait_for(placed.until(true));
    EXPECT_EQ(failure_of([&] { task.join(); }), "A task can't wait for its own end");
  });
  placed.set(true);
  // join() threw without waiting, and placed is destroyed before task, so the closure has to be
  // done with it first.
  wait_for(task.end());
}

// As when the system allows no more threads.
TEST(Task, RunsOrCantBeSpawned) {
  pthread_attr_t before, huge;
  ::pthread_getattr_default_np(&before);
  ::pthread_attr_init(&huge);
  ::pthread_attr_setstacksize(&huge, std::size_t{1} << 46);
  TaskGroup<> group;
  // Destroyed before group joins its tasks, so the loop further down waits until each started one
  // has made its increment.
  std::atomic<int> running = 0;
  int spawned = 0;
  ::pthread_setattr_default_np(&huge);
  // The idle threads take some.
  const auto captured = std::make_shared<int>();
  try {
    for (;; ++spawned) {
      group.spawn([&running, captured] {
        ++running;
        sleep_for(Duration::max());
      });
    }
  } catch (const std::system_error&) {
  }
  ::pthread_setattr_default_np(&before);
  EXPECT_EQ(group.size(), static_cast<std::size_t>(spawned));
  while (running < spawned) sleep_for(1ms);
  // One copy in each sleeping task and one here: 3 started tasks give 4. The spawn that threw must
  // have let go of its copy.
  EXPECT_EQ(captured.use_count(), spawned + 1);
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

TEST(TaskGroup, EndsTasksThatAreJustStartingOthers) {
  struct Tree {
    std::atomic<int>& living;
    void grow(int depth) const {
      ++living;
      struct Leave {
        std::atomic<int>& living;
        ~Leave() { --living; }
      } const leave{living};
      TaskGroup<> branches;
      for (int i = 0; depth > 0 && i < 3; ++i) {
        branches.spawn([this, depth] { grow(depth - 1); });
      }
      sleep_for(Duration::max());
    }
  };
  for (int round = 0; round < 30; ++round) {
    std::atomic<int> living = 0;
    const Tree tree{living};
    {
      TaskGroup<> group;
      // Fully grown, the tree has 1 + 3 + 9 + 27 = 40 calls alive. The pause of 0 to 1450
      // microseconds makes the cancel strike at different stages of growth.
      group.spawn([&] { tree.grow(3); });
      sleep_for(round * 50us);
    }
    EXPECT_EQ(living, 0);
  }
}

TEST(Permits, AreTakenOrNotAndComeBack) {
  Permits permits(2);
  auto first = permits.try_take();
  {
    const auto second = permits.try_take();
    EXPECT_TRUE(second);
    EXPECT_FALSE(permits.try_take());
  }
  // This permit is a temporary and is back before the next line takes it again. With first still
  // held, waiting then gets none until last is reset.
  EXPECT_TRUE(permits.try_take());
  std::optional last = permits.try_take();
  auto waiting = spawn([&] { return wait_for(permits); });
  last.reset();
  waiting.join();
}

}  // namespace
}  // namespace brask
