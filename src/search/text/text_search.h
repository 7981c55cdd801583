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

  bool operator==(const SearchedText&) const = default;
};

// How a text is searched, as its beginning says.
enum class TextForm {
  bytes,        // for plain words: as it is, whatever that may be
  text,         // up to a matching line with a NUL byte
  marked_utf8,  // up to the first NUL byte, and without the byte order mark
  marked_utf16,
  binary  // not at all: there is a NUL byte near the start
};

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

  // For texts that aren't searched as a whole. The form is that of the first kTextStart bytes;
  // a part is some whole lines, without the mark, and `limit` at least 1. Not for UTF-16, and not
  // for matches across lines.
  static constexpr std::size_t kTextStart = 65'536;
  TextForm form_of(std::string_view start, std::uint64_t limit = kNoLimit) const;
  SearchedText search_part(std::string_view lines, TextForm form, std::uint64_t limit = kNoLimit);

  bool across_lines() const { return matcher_.across_lines(); }
  Wanted wanted() const { return wanted_; }

 private:
  SearchedText search_across(std::string_view text, std::uint64_t limit);
  std::uint64_t count_matches(std::string_view text, Span line);

  Matcher matcher_;
  Wanted wanted_;
  bool plain_words_;
};

}  // namespace brask::search
