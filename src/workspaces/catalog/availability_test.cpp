/*
 * Checks with a drive that really hangs that a probe gives up on it, and still finds a good
 * directory afterwards with what time is left.
 */
#include "workspaces/catalog/availability.h"

#include <gtest/gtest.h>

#include "base/files/hanging_drive.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(DirectoryProbe, WaitsForNoDriveThatHangs) {
  const TemporaryDirectory files;
  const HangingDrive drive(files.path());
  if (!drive) GTEST_SKIP() << "only root can have such a drive";
  const TemporaryDirectory other;
  const Deadline start = Clock::now();
  DirectoryProbe first;
  EXPECT_FALSE(first(files.path()));
  EXPECT_TRUE(first(other.path()));
  // A fresh probe remembers nothing itself, so this asks again about a drive that is known to
  // hang.
  EXPECT_FALSE(DirectoryProbe()(files.path())) << "nobody waits there again";
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(15));
}

}  // namespace
}  // namespace brask
