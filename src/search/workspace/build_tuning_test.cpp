/*
 * Sets the environment variables and checks which number of workers comes out, for good values,
 * empty ones and nonsense.
 */
#include "search/workspace/build_tuning.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/async/parallel.h"

namespace brask::search {
namespace {

TEST(BuildTuning, TakesWhatTheEnvironmentSays) {
  const char* const low = "QUARRIX_BASE_SNAPSHOT_LOW_MEMORY";
  const char* const workers = "QUARRIX_BASE_SNAPSHOT_SHARD_WORKERS";
  const auto workers_for = [&](const char* is_low, const char* count) {
    ::setenv(low, is_low, 1);
    ::setenv(workers, count, 1);
    return BuildTuning::from_environment().shard_workers;
  };
  const std::size_t usual = processor_count();
  EXPECT_EQ(workers_for("off", ""), usual);
  // The switch is read without regard to case and surrounding blanks; the empty count then leaves
  // the single worker of low memory.
  EXPECT_EQ(workers_for(" Yes\n", ""), 1);
  EXPECT_EQ(workers_for("TRUE", "+64"), 64);
  // Numbers are taken more strictly, without blanks. The last one is 2 to the power of 64, one
  // more than 64 bits hold.
  for (const char* nonsense : {"0", " 3", "3 ", "-3", "0x3", "18446744073709551616"}) {
    EXPECT_EQ(workers_for("no", nonsense), usual) << nonsense;
  }
  ::unsetenv(workers);
  ::unsetenv(low);
  EXPECT_GT(available_memory_bytes(), 1 << 20);
}

}  // namespace
}  // namespace brask::search
