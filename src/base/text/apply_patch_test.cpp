#include "base/text/apply_patch.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/failure_of.h"
#include "base/text/unified_diff.h"

namespace brask {
namespace {

std::string lines(int from, int to) {
  std::string text;
  for (; from <= to; ++from) text += std::to_string(from) + "\n";
  return text;
}

TEST(ApplyPatch, LeadsToTheNewTextAndBack) {
  struct Case {
    std::string before;
    std::string after;
  };
  for (const auto& [before, after] : std::vector<Case>{
           {lines(1, 40), "0\n" + lines(1, 10) + "X\nY\n" + lines(12, 30) + lines(33, 40)},
           {"", "a\n"},
           {"a\nb\n", ""},
           {"a\r\nb\r\n", "a\r\nc\r\n"},
           {"a\n-- comment\nb\n", "a\nc\n++ d\n"},
           {"-- x\na\n", "++ y\na\n"}}) {
    const std::string patch = unified_diff(before, after, "f", 3).text;
    // An empty text has no line whose end could be known.
    EXPECT_EQ(apply_patch(before, patch), before.empty() ? "a" : after);
    if (!after.empty()) EXPECT_EQ(apply_patch(after, patch, true), before);
  }
}

TEST(ApplyPatch, FindsLinesThatHaveMoved) {
  const std::string patch = "--- a/f\n+++ b/f\n@@ -10 +10 @@ f()\n-10\n+X\n";
  EXPECT_EQ(apply_patch(lines(-2, 12), patch), lines(-2, 9) + "X\n" + lines(11, 12));
  EXPECT_EQ(apply_patch(lines(8, 10), patch), lines(8, 9) + "X\n");
  EXPECT_EQ(apply_patch(lines(-49, 10), patch), lines(-49, 9) + "X\n");
  EXPECT_EQ(failure_of([&] { apply_patch(lines(-50, 10), patch); }),
            "Failed to apply patch hunk #1 near line 10");
}

TEST(ApplyPatch, TakesWhatOthersWrite) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {" \n", "a\nb\n"},
      {"Just\n--- a/f\n+++ b/f\n-a\n", "a\nb\n"},
      {"@@ -3 +3 @@\n-b\n", "a\n"},
      {"@@ -1,9 +1 @@\r\n a\r\n-b\r\n+c\r\n\\ No newline at end of file\r\n", "a\nc\n"},
      {"@@ -0,0 +1 @@\n+0\ndiff --git a/g b/g\n-b\n", "0\na\nb\n"},
      {"@@ -1 +1 @@\n-a\n+c\n--- a/g\n+++ b/g\n-b\n", "c\nb\n"},
      {"@@ -1,0 +2 @@\n+0\n", "a\n0\nb\n"},
      {"@@ -1,2 +0,0 @@\n-a\n-b\n", ""},
      {"@@ -1", "Missing new range in hunk header: '@@ -1'"},
      {"@@  @@", "Missing old range in hunk header: '@@  @@'"},
      {"@@ 1 +1 @@", "Invalid unified diff hunk range: '1'"},
      {"@@ -x,2 +1 @@", "Invalid hunk start line: '-x,2'"},
      {"@@ -1,x +1 @@", "Invalid hunk line count: '-1,x'"},
      {"@@ -18446744073709551615 +1 @@\n-b",
       "Failed to apply patch hunk #1 near line 4611686018427387904"},
  };
  for (const auto& [patch, outcome] : cases) {
    std::string text;
    const std::string failure = failure_of([&] { text = apply_patch("a\nb\n", patch); });
    EXPECT_EQ(text.empty() ? failure : text, outcome) << patch;
  }
}

}  // namespace
}  // namespace brask
