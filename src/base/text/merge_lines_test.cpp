#include "base/text/merge_lines.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(MergeLines, TakesWhatBothHaveChangedUnlessItTouches) {
  using namespace std::string_literals;
  struct Case {
    std::string ours, base, theirs;
    std::optional<std::string> merged;
  };
  const Case cases[] = {
      {"A\n2\n3\n", "1\n2\n3\n", "1\n2\nC\n", "A\n2\nC\n"},
      {"1\n2\n3\nnew\n", "1\n2\n3\n", "0\n1\n2\n3\n", "0\n1\n2\n3\nnew\n"},
      {"1\n3\n", "1\n2\n3\n4\n5", "1\n2\n3\n4\n5", "1\n3\n"},
      {"1\r\n2\r\n\r\n4", "1\r\n2\r\n3\r\n4", "A\r\n2\r\n3\r\n4", "A\r\n2\r\n\r\n4"},
      {"A\n2\n", "1\n2\n", "A\n2\n", "A\n2\n"},
      {"", "1\n", "1\n", ""},
      {"A\n2\n3\n", "1\n2\n3\n", "1\nB\n3\n", std::nullopt},      // side by side
      {"1\nA\n2\n", "1\n2\n", "1\nB\n2\n", std::nullopt},         // in one place
      {"1\r\n2\r\n3\n", "1\n2\n3\n", "1\n2\nC\n", std::nullopt},  // other line ends
      {"A\0\n2\n3\n"s, "1\0\n2\n3\n"s, "1\0\n2\nC\n"s, std::nullopt},
  };
  for (const Case& it : cases) {
    EXPECT_EQ(merge_lines(it.ours, it.base, it.theirs), it.merged) << it.ours << "|" << it.theirs;
    const auto apart = merge_apart(it.ours, it.base, it.theirs);
    EXPECT_TRUE(!apart || apart == it.merged) << it.ours << "|" << it.theirs;
  }
  EXPECT_EQ(merge_apart("A\n2\n3\n", "1\n2\n3\n", "1\n2\nC\n"), "A\n2\nC\n");
  EXPECT_EQ(merge_apart("1\n2\n3\nC", "1\n2\n3\n", "2\n3\n"), "2\n3\nC");
  // Nobody knows which of the first two lines is gone.
  EXPECT_EQ(merge_apart("1\n2\n3\n", "1\n1\n2\n3\n", "1\n1\nA\n3\n"), std::nullopt);
}

}  // namespace
}  // namespace brask
