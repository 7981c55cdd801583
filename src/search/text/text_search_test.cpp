#include "search/text/text_search.h"

#include <gtest/gtest.h>

namespace brask::search {
namespace {

using namespace std::string_literals;
using Wanted = TextSearch::Wanted;
using Numbers = std::vector<std::uint64_t>;

// The numbers of the lines, how many lines and matches there are, and how far it read.
struct Search {
  std::string pattern, text;
  Numbers numbers;
  std::uint64_t lines, matches, bytes;
  std::uint64_t limit = TextSearch::kNoLimit;
};

void expect(const std::vector<Search>& cases, const MatchOptions& options, Wanted wanted) {
  for (const Search& it : cases) {
    const SearchedText found = TextSearch({it.pattern}, options, wanted).search(it.text, it.limit);
    SCOPED_TRACE(it.pattern + " in " + it.text.substr(0, 40));
    EXPECT_EQ(found.line_numbers, it.numbers);
    EXPECT_EQ(found.matched_lines, it.lines);
    EXPECT_EQ(found.matched_occurrences, it.matches);
    EXPECT_EQ(found.bytes_searched, it.bytes);
  }
}

TEST(TextSearch, NumbersMatchingLines) {
  const std::string long_text = std::string(70'000, 'x') + "\nfoo1\nfo\0o2\nfoo3\n"s;
  expect(
      {
          {"fo+\\b", "", {}, 0, 0, 0},
          {"fo+\\b", "foo fo foo\n\nfo", {1, 3}, 2, 2, 14},
          {"fo+\\b", "foo\nfoo\nfoo\n", {1, 2}, 2, 2, 8, 2},
          {"fo+\\b", "foo\n", {}, 0, 0, 0, 0},
          // Plain words: every match counts, up to the first one of the last line.
          {"ab", "x\nab ab\nab", {2, 3}, 2, 3, 10},
          {"ab", "x\nab ab\nab", {2}, 1, 1, 10, 1},
          {"ab|(b)c", "abc bc", {1}, 1, 2, 6},
          // A NUL near the start makes a text binary, and one further on does nothing, whether the
          // pattern is a plain word or not.
          {"foo", "foo\0foo"s, {}, 0, 0, 0},
          {"fo+", "foo\n\0"s, {}, 0, 0, 0},
          {"foo", long_text, {2, 4}, 2, 2, long_text.size()},
          {"foo\\d|o2", long_text, {2, 3, 4}, 3, 3, long_text.size()},
          // Byte order marks.
          {"^\\w+$",
           "\xEF\xBB\xBF"
           "foo\n",
           {1},
           1,
           1,
           4},
          {"^é\\S$", "\xFF\xFE\xE9\0\x3D\xD8\0\xDE\n\0"s, {1}, 1, 1, 7},
          {"^é\\S$", "\xFE\xFF\0\xE9\xD8\x3D"s, {1}, 1, 1, 5},
      },
      {}, Wanted::line_numbers);
}

TEST(TextSearch, TakesPatternsThatNeedTheirFlags) {
  expect({{"[A-Z&&[a-c]]oo", "zoo\nboo\n", {2}, 1, 1, 8},
          // The cases of these letters are neighbours.
          {"škoda", "Škoda\nškoda\n", {1, 2}, 2, 2, 14},
          {"ŽLUŤ", "Žluťoučký\n", {1}, 1, 1, 14}},
         {.ignore_case = true}, Wanted::line_numbers);
}

TEST(TextSearch, CountsLinesAndMatches) {
  expect({{"a+", "aa a\nb\na", {}, 2, 0, 8}, {"ab", "ab ab\nab\n", {}, 2, 3, 9}}, {},
         Wanted::line_count);
  expect({{"a+", "aa a\nb\na", {}, 2, 3, 8},
          {"b*", "abb\n\nx", {}, 3, 4, 6},  // empty ones too, but not at the end of the text
          {"a+", "aa a\na\n", {}, 1, 2, 5, 1},
          {"foo", "foo\0foo"s, {}, 0, 0, 0, 9}},
         {}, Wanted::match_count);
}

TEST(TextSearch, TellsEachLineOnWhichAMatchAcrossLinesBegins) {
  const MatchOptions across{.across_lines = true};
  const std::string text = "1\n2\n3\na\n5\nb\nab\n8\n9\na\nb a\nb\n";
  expect({{"a[\\d\\s]*b", text, {4, 7, 10, 11}, 7, 4 + 3, text.size()},
          {"a[\\d\\s]*b", text, {4, 7, 10}, 7, 4 + 3, text.size(), 3},
          {"\\d[^x]", text, {1, 2, 3, 5, 8, 9}, 6, 6, text.size()},
          {"a[\\d\\s]*b", text, {4}, 4, 4, 15, 1},
          {"2\\n|5\\n", text, {2, 5}, 2, 2, text.size()},
          {"^\\d$", text, {1, 2, 3, 5, 8, 9}, 6, 6, text.size()},  // has no need to
          {"\\Aa|\\A1", text, {1}, 1, 1, text.size()},
          {"b\\s\\z", text, {12}, 1, 1, text.size()}},
         across, Wanted::line_numbers);
  expect({{"a[\\d\\s]*b", text, {}, 7, 4, text.size()}}, across, Wanted::match_count);
  expect({{"3.a", text, {3}, 2, 2, text.size()}}, {.dot_matches_line_feed = true},
         Wanted::line_numbers);
}

}  // namespace
}  // namespace brask::search
