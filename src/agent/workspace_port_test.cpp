/*
 * Checks how lines are cut out of a text by window and budget, and how one long line is shortened
 * for display.
 */
#include "agent/workspace_port.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(WorkspaceLineRead, CutsWindowsAndCountsLines) {
  struct Case {
    std::string_view text;
    LineWindow window;
    std::size_t budget;
    std::string_view content;
    bool truncated;
    std::uint64_t lines;
  };
  // Budgets count characters: "éé\n" has 5 bytes but uses up exactly 3. Whether that is a cut
  // depends on the window, since only a further line in it would lose something. {3, 2} is an
  // empty window, and the lines are counted all the same.
  for (const auto& it :
       std::vector<Case>{{"a\nb", {1, 9}, 9, "a\nb", false, 2},
                         {"a\nb\n", {1, 9}, 9, "a\nb\n", false, 2},
                         {"", {1, 9}, 9, "", false, 0},
                         {"one\ntwo\nthree\nfour\n", {2, 3}, 99, "two\nthree\n", false, 4},
                         {"abcdef\nxyz\n", {1, 2}, 3, "abc", true, 2},
                         {"éé\nx\n", {1, 1}, 3, "éé\n", false, 2},
                         {"éé\nx\n", {1, 2}, 3, "éé\n", true, 2},
                         {"a\nb\n", {3, 2}, 9, "", false, 2}}) {
    const auto read = WorkspaceLineRead::from_text(it.text, it.window, it.budget);
    EXPECT_EQ(read.content, it.content);
    EXPECT_EQ(read.truncated, it.truncated) << it.text;
    EXPECT_EQ(read.total_lines, it.lines);
  }
}

TEST(GrepMatch, ShortensLongLines) {
  const std::string most(500, 'x');
  EXPECT_EQ(GrepMatch::preview(most), most);
  EXPECT_EQ(GrepMatch::preview(most + "x"), std::string(482, 'x') + "… [line truncated]");
}

}  // namespace
}  // namespace brask
