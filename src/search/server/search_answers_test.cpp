/*
 * Checks the ranking of files and the limit flag of grouped_line_matches() on results made by
 * hand, without a search.
 */
#include "search/server/search_answers.h"

#include <gtest/gtest.h>

namespace brask::search {
namespace {

TEST(SearchAnswers, SumUpWhatFilesHave) {
  SearchResults results;
  for (int lines = 1; lines <= 12; ++lines) {
    // File 11 gets 12 lines, as many as file 12 has. The tie goes to the smaller path, so 11 is
    // expected before 12, and files 1 and 2 drop out of the ten.
    results.line_match_files.push_back(
        {"file " + std::to_string(lines), std::vector<std::uint64_t>(lines == 11 ? 12 : lines, 7)});
  }
  const auto grouped = grouped_line_matches(results, {});
  EXPECT_EQ(grouped.files.size(), 12);
  EXPECT_EQ(grouped.summary.files_with_matches, 12);
  std::string top;
  for (const auto& file : grouped.summary.top_files) top += file.path.substr(5) + " ";
  EXPECT_EQ(top, "11 12 10 9 8 7 6 5 4 3 ");
  EXPECT_EQ(grouped.summary.top_files[0].matched_lines, 12);

  const struct {
    std::optional<std::uint64_t> limit;
    std::uint64_t lines;
    bool is_reached;
  } cases[] = {{50, 49, false},
               {50, 50, true},
               {0, 10'000, false},
               {std::nullopt, 9'999, false},
               {std::nullopt, 10'000, true},
               {std::nullopt, 0, false}};
  for (const auto& [limit, lines, is_reached] : cases) {
    SearchResults some;
    // One line in `a` and the others in `b`: for 50 that is 1 + 49, so the limit has to count
    // across files.
    if (lines > 0) some.line_match_files = {{"a", {1}}, {"b", std::vector(lines - 1, lines)}};
    EXPECT_EQ(grouped_line_matches(some, {.global_max_results = limit}).limit_reached, is_reached)
        << lines;
  }
}

}  // namespace
}  // namespace brask::search
