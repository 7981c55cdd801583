/*
 * Checks line_diff against diffs written out as short strings, and count_changed_lines against the
 * totals of the same diffs. A table sends pairs of texts through line_diff, and shown turns each
 * result into a string to compare; numbers makes the longer inputs. The other tests pin down the
 * size from which line_diff no longer looks for lines that stay, and the line that anchor picks.
 */
#include "base/text/line_diff.h"

#include <gtest/gtest.h>

#include <string>
#include <tuple>
#include <vector>

namespace brask {
namespace {

// "-2,4 +2,4: a|-b|+c|d" for each hunk.
std::string shown(const LineDiff& diff) {
  std::string text;
  for (const DiffHunk& hunk : diff.hunks) {
    const auto range = [](std::size_t start, std::size_t lines) {
      return std::to_string(start) + "," + std::to_string(lines);
    };
    text += (text.empty() ? "-" : " -") + range(hunk.old_start, hunk.old_lines) + " +" +
            range(hunk.new_start, hunk.new_lines) + ":";
    for (const DiffLine& line : hunk.lines) {
      // Indexed by the value of the kind, so the marks must keep the order of DiffLine::Kind:
      // context, removed, added.
      const char* const marks[] = {" ", "-", "+"};
      text += "|" + std::string(marks[static_cast<int>(line.kind)]) + std::string(line.text);
    }
  }
  return text;
}

std::string numbers(int from, int to) {
  std::string text;
  for (; from <= to; ++from) text += std::to_string(from) + "\n";
  return text;
}

TEST(LineDiff, ShowsEachChangeWithItsSurroundings) {
  const std::string far = "X\n" + numbers(2, 7) + "Y\n", farther = "X\n" + numbers(2, 8) + "Y\n";
  struct Case {
    std::string before;
    std::string after;
    LineDiffOptions options;
    std::string diff;
  };
  for (const auto& it : std::vector<Case>{
           {"", "", {}, ""},
           {"a\nb\n", "a\r\nb", {}, ""},
           {"", "a\nb", {}, "-0,0 +1,2:|+a|+b"},
           {numbers(1, 9),
            numbers(1, 4) + "X\n" + numbers(6, 9),
            {},
            "-2,7 +2,7:| 2| 3| 4|-5|+X| 6| 7| 8"},
           {"a\nb\nc\nd", "a\nc\nx\nd", {.context = 0}, "-2,1 +0,0:|-b -0,0 +3,1:|+x"},
           // What can stay is settled from the front.
           {"a\nb", "b\na", {}, "-1,2 +1,2:|-a| b|+a"},
           {" a  b", "a\u00A0b ", {}, "-1,1 +1,1:|- a  b|+a\u00A0b "},
           {" a  b\nc", "a\u00A0b \nd", {.ignore_white_space = true}, "-1,2 +1,2:|  a  b|-c|+d"},
           {numbers(1, 8), far, {}, "-1,8 +1,8:|-1|+X| 2| 3| 4| 5| 6| 7|-8|+Y"},
           {numbers(1, 9), farther, {}, "-1,4 +1,4:|-1|+X| 2| 3| 4 -6,4 +6,4:| 6| 7| 8|-9|+Y"}}) {
    const LineDiff diff = line_diff(it.before, it.after, it.options);
    EXPECT_EQ(shown(diff), it.diff);
    // The counting takes no options, so it can only agree with a diff made with the default ones.
    // Without context, "b" and "x" below are two hunks, which would otherwise be one.
    if (it.options.ignore_white_space || it.options.context == 0) continue;
    const LineCounts counts = count_changed_lines(it.before, it.after);
    EXPECT_EQ(std::tuple(counts.hunks, counts.additions, counts.deletions),
              std::tuple(diff.hunks.size(), diff.additions, diff.deletions))
        << it.diff;
  }
}

TEST(LineDiff, GivesUpOnHugeChangesOnly) {
  const auto changed = [](int lines) {
    return line_diff("a\n" + numbers(1, lines) + "b\n", "c\n" + numbers(1, 1998) + "d\n");
  };
  // First and last lines differ, so no equal lines can be cut off at either end. Only "a" and "b"
  // are gone here.
  EXPECT_EQ(changed(1998).deletions, 2u);  // 2,000 lines on both sides
  // One more line in the old text, and all its 2,001 lines count as deleted, though 1,998 of the
  // numbers stand in both.
  EXPECT_EQ(changed(1999).deletions, 2001u);
}

TEST(LineDiff, KnowsWhereToLook) {
  EXPECT_EQ(line_diff("a", "a").anchor(), std::nullopt);
  // A removed line has a number in the old text only, so the 5 comes from there.
  EXPECT_EQ(line_diff(numbers(1, 9), numbers(1, 4) + numbers(6, 9)).anchor(), 5u);
  EXPECT_EQ(line_diff("a\nb", "x\na\nc").anchor(), 1u);
}

}  // namespace
}  // namespace brask
