// TextSearch: which lines of a text match, and how many, for searches over many files.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "search/text/matcher.h"

namespace brask::search {

struct SearchedText {
  // Of all lines on which a match begins: counted from 1, in ascending order.
  std::vector<std::uint64_t> line_numbers;
  std::uint64_t matched_lines = 0;
  std::uint64_t matched_occurrences = 0;
  std::uint64_t bytes_searched = 0;

  bool operator==(const SearchedText&) const = default;
};

// How a text is searched, as its beginning says.
enum class TextForm {
  words,  // for plain words: each of them counts
  text,
  marked_utf8,  // without the byte order mark
  marked_utf16,
  binary  // not at all: there is a NUL byte near the start. One further on does no harm.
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

  // Ends after `limit` matching lines; those that a match touches count once.
  SearchedText search(std::string_view text, std::uint64_t limit = kNoLimit);

  // For texts that aren't searched as a whole. The form is that of the first kTextStart bytes;
  // a part is some whole lines, without the mark, and `limit` at least 1. Not for UTF-16, and not
  // for matches across lines.
  static constexpr std::size_t kTextStart = 8192;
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
