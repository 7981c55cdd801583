/*
 * Lets four calls overlap to check that in_parallel waits for them all and passes on an exception.
 */
#include "base/async/parallel.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/async/task.h"
#include "base/failure_of.h"

namespace brask {
namespace {

TEST(InParallel, WaitsForAllCalls) {
  std::atomic<int> started = 0, ended = 0;
  in_parallel(4, [&] {
    ++started;
    while (started < 4) sleep_for(std::chrono::milliseconds(1));  // so they do run at once
    ++ended;
  });
  EXPECT_EQ(ended, 4);
}

TEST(InParallel, ThrowsWhatACallThrew) {
  std::atomic<int> calls = 0;
  EXPECT_EQ(failure_of([&] {
              in_parallel(4, [&] {
                // The counter gives 3 to one call only, so one throws, whichever thread comes
                // third.
                if (++calls == 3) throw Failure("third");
              });
            }),
            "third");
}

}  // namespace
}  // namespace brask
