/*
 * Checks that a task hands its result or its exception to join(), and that dropping it cancels it
 * and waits for its end.
 */
#include <gtest/gtest.h>

#include "base/async/broadcast.h"
#include "base/async/channel.h"
#include "base/async/task.h"
#include "base/failure.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(Task, GivesItsResultOrItsError) {
  EXPECT_EQ(spawn([] { return 6 * 7; }).join(), 42);
  EXPECT_THROW(spawn([] { throw Failure("no"); }).join(), Failure);
}

TEST(Task, DroppingItCancelsItsWaitsAndRunsItsDestructors) {
  bool cleaned = false;
  {
    Channel<int> never;
    struct Cleaner {
      bool& cleaned;
      ~Cleaner() { cleaned = true; }
    };
    const auto task = spawn([&] {
      const Cleaner cleaner{cleaned};
      never.take();
    });
    // Time for the task to reach take(), which only the cancel at the end of the block ends.
    sleep_for(5ms);
  }
  EXPECT_TRUE(cleaned);
}

}  // namespace
}  // namespace brask
