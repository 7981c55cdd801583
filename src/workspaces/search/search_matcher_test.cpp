/*
 * Checks what the matcher finds, and where, for plain texts and expressions, and that it passes
 * over lines without a match. Most cases are rows of a table that go through found(), which turns
 * a match into its place in bytes and its text, so one string tells both.
 */
#include "workspaces/search/search_matcher.h"

#include "base/failure_of.h"

namespace brask {
namespace {

// The text of the first match, with its place; "none" without one.
std::string found(const std::string& pattern, MatchRules rules, const std::string& line) {
  const SearchMatcher matcher(pattern, rules);
  const auto match = matcher.find(line);
  if (!match) return "none";
  // Each case with a match also tests the landmarks, which must not rule its line out.
  EXPECT_NE(matcher.find_candidate(line, 0), line.npos) << pattern;
  return std::to_string(match->start) + ":" + line.substr(match->start, match->end - match->start);
}

TEST(SearchMatcher, FindsPlainTexts) {
  struct Case {
    const char* pattern;
    const char* line;
    const char* any_case;
    const char* same_case;
  };
  // Places count bytes: "É" behind "caf" is at 3 and takes two, so the "é" after the space is at
  // 6. An empty pattern finds nothing, even in a line with text.
  for (const Case& it : {
           Case{"cat", "a CAT", "2:CAT", "none"},
           Case{"(x*", "f(x*)", "1:(x*", "1:(x*"},
           Case{"é", "caf\u00C9 é", "3:É", "6:é"},
           Case{"i\u0307s", "\u0130S", "0:\u0130S", "none"},
           Case{"k", "\u212A k", "0:\u212A", "4:k"},  // the sign for degrees
           Case{"ΣΊΣΥΦΟΣ", "Σίσυφος", "0:Σίσυφος", "none"},
           Case{"", "x", "none", "none"},
       }) {
    EXPECT_EQ(found(it.pattern, {}, it.line), it.any_case) << it.pattern;
    EXPECT_EQ(found(it.pattern, {.case_sensitive = true}, it.line), it.same_case) << it.pattern;
  }
  const MatchRules words{.whole_word = true};
  EXPECT_EQ(found("cat", words, "concat cat"), "7:cat");
  // "_" and "é" belong to words, so neither "cat" stands alone.
  EXPECT_EQ(found("cat", words, "cat_dog écat"), "none");
}

TEST(SearchMatcher, FindsExpressions) {
  struct Case {
    const char* pattern;
    const char* line;
    const char* match;
  };
  // An empty match is a match too, so "a*" gives "0:" where there is no "a". A "]" right behind
  // "[" is a character of the class, and so is a "-" right before the "]".
  for (const Case& it : {
           Case{"foo|bar", "bar foo", "4:foo"},  // the first branch comes first
           Case{"a*", "bbb", "0:"},
           Case{"^ab", "cab", "none"},
           Case{"ab$", "abc", "none"},
           Case{R"(ab\$)", "xab$", "1:ab$"},
           Case{R"(ab\\$)", R"(ab\)", R"(0:ab\)"},
           Case{"[]a]+", "x]a]b", "1:]a]"},
           Case{"[a-]+", "b-a", "1:-a"},
           Case{"[^0-9]", "12x", "2:x"},
           Case{R"([\d])", "1d", "1:d"},
           Case{R"(\bcat\b)", "concat cat", "7:cat"},
           Case{"(x)", "x(x)", "1:(x)"},
           Case{"a.+c", "xabcbc", "1:abcbc"},
           Case{"ab?c", "abbc ac", "5:ac"},
           Case{"é+", "xéé", "1:éé"},
           Case{"x|", "ab", "0:"},
       }) {
    EXPECT_EQ(found(it.pattern, {.case_sensitive = true, .is_regex = true}, it.line), it.match)
        << it.pattern;
  }
  const MatchRules any_case{.is_regex = true};
  // Ranges ignore case for ASCII letters alone, so [À-Þ] doesn't take "à", while a single "É" does
  // match "é".
  EXPECT_EQ(found("[A-Z]", any_case, "1q"), "1:q");
  EXPECT_EQ(found("[À-Þ]", any_case, "à"), "none");
  EXPECT_EQ(found("É", any_case, "é"), "0:é");
  // Five Greek letters of two bytes each come before the match, and the final form of sigma counts
  // as the same letter.
  EXPECT_EQ(found("ΟΣ$", any_case, "Σίσυφος"), "10:ος");
  EXPECT_EQ(found("a+", {.is_regex = true, .whole_word = true}, "aab aa"), "4:aa");

  // The constructor throws, before there is any line to look at.
  for (const auto& [pattern, fault] : {std::pair(R"(\b*)", "Dangling quantifier '*'"),
                                       std::pair("a[bc", "Unclosed character class '['"),
                                       std::pair("ab\\", "Trailing backslash")}) {
    EXPECT_EQ(failure_of([&] { SearchMatcher(pattern, any_case); }),
              std::string(fault) + " in regex pattern");
  }
}

TEST(SearchMatcher, PassesOverLinesThatCannotMatch) {
  for (const auto& [pattern, rules] :
       {std::pair("cat", MatchRules{}),
        std::pair("dogs|c[ae]t+\\b", MatchRules{.is_regex = true})}) {
    // Both patterns can match only in the second line: "dogs" lacks its "s" in the first.
    const SearchMatcher matcher(pattern, rules);
    const std::string text = "a dog\nand a Cat\nand another";
    const std::size_t place = matcher.find_candidate(text, 0);
    EXPECT_GT(place, text.find('\n')) << pattern;
    EXPECT_LT(place, text.rfind('\n')) << pattern;
    EXPECT_EQ(matcher.find_candidate(text, text.rfind('\n')), text.npos) << pattern;
  }
}

// People stop waiting, and don't know why nothing was found.
TEST(SearchMatcher, LooksAtLongLinesToTheEnd) {
  const std::string line = std::string(60'000, 'b') + "a";
  // Five repeats can share out the same letters in a vast number of ways. A matcher that tried
  // them one by one wouldn't finish in useful time.
  EXPECT_EQ(found("a", {.is_regex = true}, line), "60000:a");
  EXPECT_EQ(found("b*b*b*b*b*c", {.is_regex = true}, line), "none");
}

}  // namespace
}  // namespace brask
