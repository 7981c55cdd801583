#include "base/files/own_place.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

// Such names stand in an index that somebody has packed.
TEST(OwnPlace, LiesNowhereElse) {
  const TemporaryDirectory files;
  std::filesystem::create_directory_symlink("/tmp", files / "link");
  EXPECT_EQ(own_place(files.path(), "a/b"), files / "a/b");
  for (const char* name : {"../own/x", "a/../../own/x", "/own/x", "link/x"}) {
    EXPECT_THROW(own_place(files.path(), name), Failure) << name;
  }
}

}  // namespace
}  // namespace brask
