/*
 * Turns the per-file matches of a finished search into the two shapes sent to clients. One form
 * copies the file's path beside each line number. The other keeps lines grouped by file, adds a
 * short ranking of files, and says whether the line limit was reached.
 */
#include "search/server/search_answers.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "search/query/query_request.h"

namespace brask::search {

namespace {

constexpr std::size_t kMostTopFiles = 10;

// More lines come first, and the path settles ties, so the ranking doesn't depend on the order in
// which files were searched.
bool has_more_lines(const LineMatchFile* one, const LineMatchFile* other) {
  const std::size_t lines = one->line_numbers.size(), others = other->line_numbers.size();
  return lines != others ? lines > others : one->path < other->path;
}

protocol::LineMatchSummary summary_of(const std::vector<LineMatchFile>& files) {
  std::vector<const LineMatchFile*> top(std::min(files.size(), kMostTopFiles));
  std::vector<const LineMatchFile*> all;
  for (const LineMatchFile& file : files) all.push_back(&file);
  // Fills no more places than `top` has, so of 12 files 10 are ranked.
  std::ranges::partial_sort_copy(all, top, has_more_lines);
  protocol::LineMatchSummary summary{.files_with_matches = files.size()};
  for (const LineMatchFile* file : top) {
    summary.top_files.push_back({{file->path, file->line_numbers.size()}});
  }
  return summary;
}

}  // namespace

protocol::SearchResults single_line_matches(SearchResults results) {
  for (const LineMatchFile& file : results.line_match_files) {
    for (const std::uint64_t line : file.line_numbers) {
      results.line_matches.push_back({file.path, line});
    }
  }
  return results;
}

protocol::LineMatchResults grouped_line_matches(SearchResults results,
                                                const protocol::QuerySpec& query) {
  std::uint64_t lines = 0;
  for (const LineMatchFile& file : results.line_match_files) lines += file.line_numbers.size();
  // An explicit 0 means no limit; without a value kMostLines holds.
  const std::uint64_t limit = query.global_max_results.value_or(kMostLines);
  const bool limit_reached = limit > 0 && lines >= limit;
  // Braces are evaluated from left to right, so the summary is made before the files are moved
  // away.
  return {results, limit_reached, summary_of(results.line_match_files),
          std::move(results.line_match_files)};
}

}  // namespace brask::search
