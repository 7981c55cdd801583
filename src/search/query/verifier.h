// Verifier: finds the lines of one document that match a query.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "search/query/query_request.h"
#include "search/text/matcher.h"
#include "search/text/regex_tree.h"

namespace brask::search {

struct VerifyOutcome {
  // In the mode line_matches. The first line is 1; of matches over several lines that touch
  // each other, only the first line is told.
  std::vector<std::uint64_t> line_numbers;
  std::uint64_t matched_lines = 0;
  // Real ones for plain texts and in the mode count_matches. Otherwise as many as lines in the
  // mode line_matches, and none in the others.
  std::uint64_t matched_occurrences = 0;
  std::uint64_t bytes_searched = 0;
};

// One thread at a time may use a verifier. A copy is for another thread.
class Verifier {
 public:
  // `tree` is that of the query's patterns. Throws BadPattern.
  Verifier(const QueryConfig& query, const RegexTree& tree);

  // Stops after `most` matching lines, or the query's max_count.
  //
  // Text that begins with a mark of UTF-16 is read as such. Text with a NUL byte near its
  // beginning is taken for binary and has no matches; later, a line with one is the end. But
  // a query for plain texts looks at every byte as it is.
  VerifyOutcome verify(std::string_view text, std::uint64_t most = UINT64_MAX);

 private:
  std::optional<Span> next_lines(std::string_view text, std::size_t& from);
  std::uint64_t count_matches(std::string_view text, const Span& lines);

  SearchMode mode_;
  std::uint64_t max_count_;
  bool across_lines_, plain_;
  Matcher matcher_;
};

}  // namespace brask::search
