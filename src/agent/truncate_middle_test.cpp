#include "agent/truncate_middle.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(TruncateMiddle, KeepsBothEnds) {
  EXPECT_EQ(truncate_middle("äöü", 3), "äöü");
  EXPECT_EQ(truncate_middle("äöü", 0), "äöü");
  EXPECT_EQ(truncate_middle("äöüß€", 3), "ä\n…[2 chars truncated]…\nß€");
  EXPECT_EQ(truncate_middle("abc", 1, "/f"), "\n…[2 chars truncated; full output: /f]…\nc");
}

}  // namespace
}  // namespace brask
