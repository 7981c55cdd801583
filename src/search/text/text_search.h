// TextSearch: which lines of a text match, and how many, for searches over many files.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "search/text/matcher.h"

namespace brask::search {

struct SearchedText {
  // Counted from 1, in ascending order. Where matches go across lines, only the first line
  // of those that touch each other.
  std::vector<std::uint64_t> line_numbers;
  std::uint64_t matched_lines = 0;
  std::uint64_t matched_occurrences = 0;
  std::uint64_t bytes_searched = 0;
};

// A text with a NUL byte is binary: nothing is searched if one stands near its start, and a
// later one ends the search where a line with it would match. Plain words, though, are
// found in binary texts too. UTF-16 is recognised by its byte order mark.
//
// As with a Matcher, every thread needs a copy of its own.
class TextSearch {
 public:
  // What is wanted decides how much has to be found out.
  enum class Wanted {
    line_numbers,  // and `matched_occurrences` counts lines as well
    line_count,    // `matched_occurrences` stays 0
    match_count,
  };
  static constexpr std::uint64_t kNoLimit = UINT64_MAX;

  // Throws BadPattern.
  TextSearch(const std::vector<std::string>& patterns, const MatchOptions& options, Wanted wanted);

  // Ends after `limit` matching lines; across lines, after as many groups of them.
  SearchedText search(std::string_view text, std::uint64_t limit = kNoLimit);

 private:
  void search_lines(std::string_view text, std::uint64_t limit, bool plain, SearchedText& found);
  void search_across(std::string_view text, std::uint64_t limit, SearchedText& found);
  std::uint64_t count_matches(std::string_view text, Span line);

  Matcher matcher_;
  Wanted wanted_;
  bool plain_words_;
};

}  // namespace brask::search
