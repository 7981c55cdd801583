/*
 * Checks merge_lines with short texts whose merged form is written out, and with one long text
 * that has a few changes far apart. Both tests compare the text and whether there were collisions.
 */
#include "base/text/merge_lines.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(MergeLines, TakesWhatBothHaveChanged) {
  using namespace std::string_literals;
  struct Case {
    std::string ours, base, theirs, merged;
    bool has_collisions = false;
  };
  // What both have added in one place isn't doubled: "A", "B" in ours and "B" in theirs give "A",
  // "B", while "A" and "B" alone give both, theirs first.
  const Case cases[] = {
      {"A\n2\n3\n", "1\n2\n3\n", "1\n2\nC\n", "A\n2\nC\n"},
      {"1\n2\n3\nnew\n", "1\n2\n3\n", "0\n1\n2\n3\n", "0\n1\n2\n3\nnew\n"},
      {"1\n3\n", "1\n2\n3\n4\n5", "1\n2\n3\n4\n5", "1\n3\n"},
      {"1\r\n2\r\n\r\n4", "1\r\n2\r\n3\r\n4", "A\r\n2\r\n3\r\n4", "A\r\n2\r\n\r\n4"},
      {"A\n2\n", "1\n2\n", "A\n2\n", "A\n2\n"},
      {"", "1\n", "1\n", ""},
      {"A\n2\n3\n", "1\n2\n3\n", "1\nB\n3\n", "A\nB\n3\n"},  // side by side
      {"1\n2\nour\n3\n", "1\n2\n3\n", "1\n2\nC\n", "1\n2\nour\nC\n"},
      {"1\nour\n2\n3\n", "1\n2\n3\n", "A\n2\n3\n", "A\nour\n2\n3\n"},
      {"1\n2", "1\n2\n3\n", "1\n2\n3\n4\n", "1\n2\n4\n"},    // the last line has no end
      {"1\nA\n2\n", "1\n2\n", "1\nB\n2\n", "1\nB\nA\n2\n"},  // in one place
      {"1\nA\nB\n2\n", "1\n2\n", "1\nB\n2\n", "1\nA\nB\n2\n"},
      {"1\nA\nC\n2\n", "1\n2\n", "1\nA\nB\nC\n2\n", "1\nA\nB\nC\n2\n"},  // one has more
      {"1\nA\n2\n3\n", "1\n2\n3\n", "1\nA\nB\n3\n", "1\nA\nB\n3\n"},
      {"1\nA\n3\n", "1\n2\n3\n", "1\nB\n3\n", "1\nA\n3\n", true},
      {"1\nour\n3\n4\n", "1\n2\n3\n4\n", "A\nB\nC\n4\n", "A\nour\nC\n4\n", true},
      {"1\nB\n3\n", "1\n2\n3\n", "A\nB\n3\n", "A\nB\n3\n"},  // some of it both
      {"A\nB\n3\n", "1\n2\n3\n", "1\nB\n3\n", "A\nB\n3\n"},
      {"1\nour\n3\n4\n", "1\n2\n3\n4\n", "4\n", "our\n4\n", true},
      {"1\r\n2\r\n3\n", "1\n2\n3\n", "1\n2\nC\n", "1\r\n2\r\nC\n"},  // other line ends
      // Both have removed "f2", which ends as "f1" does.
      {"f1\nlog\nx\nend\nf3\n", "f1\nlog\nx\nend\nf2\ny\nend\nf3\n", "f1\nx\nend\nf3\n",
       "f1\nx\nend\nf3\n"},
  };
  for (const Case& it : cases) {
    const auto merged = merge_lines(it.ours, it.base, it.theirs);
    EXPECT_EQ(merged->text, it.merged) << it.ours << "|" << it.theirs;
    EXPECT_EQ(merged->has_collisions, it.has_collisions) << it.ours << "|" << it.theirs;
  }
  // The suffix keeps the zero bytes in the strings. Plain literals would end before them, leaving
  // "A", "1" and "1", which can be merged.
  EXPECT_FALSE(merge_lines("A\0\n2\n3\n"s, "1\0\n2\n3\n"s, "1\0\n2\nC\n"s));
}

TEST(MergeLines, FindsFewChangesInLongTexts) {
  std::string base, ours, theirs, merged;
  for (int line = 0; line < 100'000; ++line) {
    const std::string text = line % 3 == 0 ? "}\n" : std::to_string(line) + "\n";
    const bool is_ours = line % 9000 == 10, is_theirs = line % 9000 == 11;
    base += text;
    if (!is_ours) ours += text;
    theirs += is_theirs ? "their " + text : text;
    if (!is_ours) merged += is_theirs ? "their " + text : text;
  }
  const auto both = merge_lines(ours, base, theirs);
  // Compared as a bool, so that a failure doesn't print two texts of nearly 100,000 lines.
  EXPECT_TRUE(both->text == merged);
  EXPECT_FALSE(both->has_collisions);
}

}  // namespace
}  // namespace brask
