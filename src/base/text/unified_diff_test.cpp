/*
 * Checks diffs by their exact hunks, by applying them, and by the number of changed lines. patched
 * replays a diff on the old text, so that random texts need no expected hunks. The generator has a
 * fixed seed, so a failure comes again in the next run.
 */
#include "base/text/unified_diff.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

namespace brask {
namespace {

TEST(UnifiedDiff, ShowsChangesWithTheirContext) {
  struct Case {
    std::string before;
    std::string after;
    std::string hunks;
  };
  for (const auto& it : std::vector<Case>{
           {"a\nb\nc\nd\ne\nf\n", "a\nb\nc\nX\ne\nf\n", "@@ -3,3 +3,3 @@\n c\n-d\n+X\n e\n"},
           {"", "a\n", "@@ -0,0 +1 @@\n+a\n"},
           {"a", "", "@@ -1 +0,0 @@\n-a\n\\ No newline at end of file\n"},
           {"a\nb", "a\nb\n", "@@ -1,2 +1,2 @@\n a\n-b\n\\ No newline at end of file\n+b\n"},
           // Two unchanged lines between belong to both changes, three don't.
           {"1\na\nb\n2\na\nb\nc\n3\n", "a\nb\na\nb\nc\n",
            "@@ -1,5 +1,3 @@\n-1\n a\n b\n-2\n a\n@@ -7,2 +5 @@\n c\n-3\n"},
           {"a\r\n", "a\n", "@@ -1 +1 @@\n-a\r\n+a\n"}}) {
    EXPECT_EQ(unified_diff(it.before, it.after, "f", 1).text, "--- a/f\n+++ b/f\n" + it.hunks);
  }
  EXPECT_EQ(unified_diff("a\n", "a\n", "f", 1).text, "");
}

// What comes out when the diff is applied.
std::string patched(const std::string& before, const std::string& diff) {
  // Every line gets a line end back, so both texts have to be empty or end with one.
  std::istringstream old_lines(before), diff_lines(diff);
  std::string after, line, old_line;
  std::size_t at = 0;
  const auto copy_until = [&](std::size_t end) {
    while (at < end && std::getline(old_lines, old_line)) ++at, after += old_line + "\n";
  };
  while (std::getline(diff_lines, line)) {
    // Lines of the texts are numbers here, so a removed or added one can't be mistaken for a
    // header.
    if (line.starts_with("---") || line.starts_with("+++")) continue;
    if (line.starts_with("@@ -")) {
      const bool is_empty = line.substr(0, line.find(' ', 4)).ends_with(",0");
      copy_until(std::stoul(line.substr(4)) - (is_empty ? 0 : 1));
      continue;
    }
    if (line[0] == '+') {
      after += line.substr(1) + "\n";
      continue;
    }
    std::getline(old_lines, old_line);
    ++at;
    EXPECT_EQ(line.substr(1), old_line);
    if (line[0] == ' ') after += old_line + "\n";
  }
  // The size in bytes is at least the number of lines, so this copies all that is left.
  copy_until(before.size());
  return after;
}

TEST(UnifiedDiff, LeadsFromOneTextToTheOther) {
  std::mt19937 random(1);
  const auto text = [&](std::size_t lines, int words) {
    std::string text;
    while (lines-- > 0) text += std::to_string(random() % words) + "\n";
    return text;
  };
  for (int round = 0; round < 300; ++round) {
    // Up to 11 lines of only three kinds repeat often, which gives many ways to match them.
    const std::string before = text(random() % 12, 3), after = text(random() % 12, 3);
    EXPECT_EQ(patched(before, unified_diff(before, after, "f", random() % 3).text), after);
  }
  // More changes than are searched at once.
  const std::string before = text(20'000, 1'000'000), after = text(15'000, 1'000'000);
  EXPECT_EQ(patched(before, unified_diff(before, after, "f", 2).text), after);
}

TEST(UnifiedDiff, ChangesAsFewLinesAsPossible) {
  // The longest common sequence has 4 lines, such as b a b a, so 7 - 4 go and 6 - 4 come.
  const auto diff = unified_diff("a\nb\nc\na\nb\nb\na\n", "c\nb\na\nb\na\nc\n", "f", 0);
  EXPECT_EQ(diff.lines_removed, 3u);
  EXPECT_EQ(diff.lines_added, 2u);
}

}  // namespace
}  // namespace brask
