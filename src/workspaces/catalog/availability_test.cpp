#include "workspaces/catalog/availability.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>

#include "base/async/descriptor.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

// A drive of which nobody answers for its files.
TEST(DirectoryProbe, WaitsForNoDriveThatHangs) {
  const TemporaryDirectory files;
  Descriptor drive(::open("/dev/fuse", O_RDWR | O_CLOEXEC));
  const std::string options =
      "fd=" + std::to_string(drive.get()) + ",rootmode=40000,user_id=0,group_id=0";
  if (!drive || ::mount("hangs", files.path().c_str(), "fuse", 0, options.c_str()) != 0) {
    GTEST_SKIP() << "only root can have such a drive";
  }
  const TemporaryDirectory other;
  const Deadline start = Clock::now();
  DirectoryProbe first;
  EXPECT_FALSE(first(files.path()));
  EXPECT_TRUE(first(other.path()));
  EXPECT_FALSE(DirectoryProbe()(files.path())) << "nobody waits there again";
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(15));
  drive.close();
  ::umount2(files.path().c_str(), MNT_DETACH);
}

}  // namespace
}  // namespace brask
