/*
 * Mostly compares whole results, remark included, which pins down the wording and the numbers. The
 * texts with umlauts show that characters are counted, not bytes.
 */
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

TEST(TruncateMiddleSmart, PrefersWholeLines) {
  EXPECT_EQ(truncate_middle_smart("0123456789", 10), "0123456789");
  EXPECT_EQ(truncate_middle_smart("0123456789ab", 10), "012\n…[2 chars truncated]…\n56789ab");
  EXPECT_EQ(truncate_middle_smart("éééé", 1, "/f"), "\n…[3 chars truncated; full output: /f]…\né");
  std::string lines;
  for (int at = 100; at < 200; ++at) lines += std::to_string(at) + "\n";
  // The limit gives 17 and 33 characters. The first part loses its last 2, the second its leading
  // line break, so 47 of 400 stay and 353 are missing.
  EXPECT_EQ(truncate_middle_smart(lines, 50),
            "100\n101\n102\n103\n…[353 chars / ~89 lines "
            "truncated]…\n192\n193\n194\n195\n196\n197\n198\n199\n");
}

// Else the model takes a small part for nearly all.
TEST(TruncateMiddleSmart, TellsAllThatIsMissingSinceTheFirstCut) {
  const std::string whole(1000, 'x');
  const std::string once = truncate_middle(whole, 100, "/f") + "[exit 0]";
  // The first cut left 50 and 58 characters around its remark, 900 missing. Now 60 of those 108
  // stay: 900 + 48.
  EXPECT_EQ(truncate_middle_smart(once, 60, "/f"),
            std::string(21, 'x') + "\n…[948 chars truncated; full output: /f]…\n" +
                std::string(31, 'x') + "[exit 0]");
  // As outputs are folded.
  EXPECT_EQ(truncate_middle_smart(once, 60), truncate_middle_smart(once, 60, "/f"));
  // What the text only quotes says nothing of it.
  const std::string quoted = truncate_middle_smart(once, 60, "/g");
  EXPECT_NE(quoted.find("truncated; full output: /g]"), quoted.npos);
  EXPECT_EQ(quoted.find("[948 "), quoted.npos);
}

}  // namespace
}  // namespace brask
