/*
 * Runs queries through a Verifier and compares line numbers and counts. One test varies the query
 * over a fixed text of four lines; the other varies the encoding and the place of NUL bytes.
 */
#include "search/query/verifier.h"

#include <gmock/gmock.h>

#include "search/query/query_plan.h"

namespace brask::search {
namespace {

using namespace std::string_literals;
using Lines = std::vector<std::uint64_t>;

VerifyOutcome verify(const QueryConfig& query, std::string_view text) {
  return Verifier(query, tree_of(query)).verify(text);
}

TEST(Verifier, TellsEachMatchingLineOnce) {
  const std::string text = "ab ab\nxx\nab\nAB b\n";
  struct Case {
    QueryConfig query;
    Lines lines;
    std::uint64_t matched_lines, matched_occurrences;
  };
  // The expected occurrences show the ways of counting: "ab" is plain and gives 2 + 1 = 3, "a[b]"
  // counts its 2 lines, and "b*" gives 4 + 3 + 2 + 4 = 13 over the four lines. The pattern "("
  // does no harm, since `patterns` takes its place.
  const Case cases[] = {
      {{.pattern = "ab"}, {1, 3}, 2, 3},
      {{.pattern = "ab|b"}, {1, 3, 4}, 3, 4},
      {{.pattern = "ab", .case_insensitive = true}, {1, 3, 4}, 3, 4},
      {{.pattern = "a[b]"}, {1, 3}, 2, 2},  // only lines count
      {{.pattern = "ab", .word_regexp = true}, {1, 3}, 2, 2},
      {{.pattern = "ab", .line_regexp = true}, {3}, 1, 1},
      {{.pattern = "a.b", .fixed_strings = true}, {}, 0, 0},
      {{.pattern = "(", .patterns = {"xx", "AB"}}, {2, 4}, 2, 2},
      {{.pattern = "ab", .max_count = 1}, {1}, 1, 1},
      {{.pattern = "ab", .max_count = 0}, {}, 0, 0},
      {{.pattern = "^ab$", .multiline = true}, {3}, 1, 1},
      // Neighbours are one piece.
      {{.pattern = R"(b\s+x|AB)", .multiline = true}, {1, 4}, 3, 3},
      {{.pattern = R"(ab\nxx|xx\nab)", .multiline = true}, {1}, 2, 2},
      {{.pattern = "x.+b", .dot_matches_new_line = true}, {2}, 3, 3},
      {{.pattern = "ab", .search_mode = SearchMode::count_only}, {}, 2, 3},
      {{.pattern = "a[b]", .search_mode = SearchMode::count_only}, {}, 2, 0},
      {{.pattern = "a[b]", .search_mode = SearchMode::count_matches}, {}, 2, 3},
      {{.pattern = "b*", .search_mode = SearchMode::count_matches}, {}, 4, 13},
  };
  for (const Case& it : cases) {
    const VerifyOutcome outcome = verify(it.query, text);
    EXPECT_EQ(outcome.line_numbers, it.lines) << it.query.pattern;
    EXPECT_EQ(outcome.matched_lines, it.matched_lines) << it.query.pattern;
    EXPECT_EQ(outcome.matched_occurrences, it.matched_occurrences) << it.query.pattern;
  }
}

TEST(Verifier, ReadsMarkedTextAndStopsAtBinary) {
  // The brackets in the patterns keep these queries from being plain, so marks are removed and NUL
  // bytes matter.
  const auto lines = [](const std::string& pattern, const std::string& text) {
    return verify({.pattern = pattern}, text).line_numbers;
  };
  // The long line puts the NUL beyond the first 65536 bytes, so only the matching third line ends
  // the search.
  const std::string late = "foo\n" + std::string(70000, 'x') + "\nfo\0o\nfoo\n"s;
  EXPECT_EQ(lines("^f[o]+",
                  "\xEF\xBB\xBF"
                  "foo"),
            Lines{1});
  // The literal is split because the f would otherwise be read as a digit of the hex escape.
  EXPECT_EQ(lines("^f[é]$",
                  "\xFF\xFE"
                  "f\0\xE9\0\n\0"s),
            Lines{1});
  // Both halves of the pair must become one character, or ^ and $ couldn't enclose it.
  EXPECT_EQ(lines("^[😀]$", "\xFE\xFF\xD8\x3D\xDE\x00"s), Lines{1});
  EXPECT_EQ(lines("f[o]o", "foo\n\0"s), Lines{});
  EXPECT_EQ(lines("f[o]", late), Lines{1});
  EXPECT_EQ(lines("foo", late), (Lines{1, 4}));  // plain text looks at every byte
}

}  // namespace
}  // namespace brask::search
