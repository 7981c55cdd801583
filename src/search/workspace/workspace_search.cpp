/*
 * Searches the base first, without the paths that the overlay knows about, and then the overlay
 * with as much of the limit as is left. So a file comes from one of the two at most, and the lists
 * can be joined without looking for duplicates. Paths stay relative to the repository until both
 * are done, and then become absolute.
 */
#include "search/workspace/workspace_search.h"

#include <algorithm>
#include <iterator>

namespace brask::search {

namespace {

// Calls back with each list of files that both results have.
void each_list(auto& a, auto& b, const auto& found) {
  found(a.matched_paths, b.matched_paths);
  found(a.line_match_files, b.line_match_files);
  found(a.file_counts, b.file_counts);
  found(a.file_match_counts, b.file_match_counts);
}

const std::string& path_of(const std::string& path) { return path; }
const std::string& path_of(const auto& file) { return file.path; }
std::string& path_of(std::string& path) { return path; }
std::string& path_of(auto& file) { return file.path; }

void sort(SearchResults& results) {
  each_list(results, results, [](auto& files, auto&) {
    std::ranges::sort(
        files, {}, [](const auto& file) -> const auto& { return path_of(file); });
  });
}

}  // namespace

// In line mode each line counts against the limit, otherwise each file with a match. With a limit
// of 7 and two files of 3 and 2 lines found, 2 are left.
std::optional<std::uint64_t> remaining_limit(const QueryConfig& query, const SearchResults& found) {
  const bool lines = query.search_mode == SearchMode::line_matches;
  const std::uint64_t limit = limit_of(query);
  std::uint64_t used = lines ? 0 : found.searches_with_match;
  for (const LineMatchFile& file : found.line_match_files) used += file.line_numbers.size();
  // Has to come before the subtraction, which is unsigned and would wrap around.
  if (used >= limit) return std::nullopt;
  return limit - used;
}

void add_results(SearchResults& results, SearchResults more) {
  results.candidate_docs += more.candidate_docs;
  results.searches_with_match += more.searches_with_match;
  results.bytes_searched += more.bytes_searched;
  results.matched_lines += more.matched_lines;
  results.matched_occurrences += more.matched_occurrences;
  each_list(results, more, [](auto& files, auto& others) {
    std::ranges::move(others, std::back_inserter(files));
  });
  sort(results);
}

SearchResults WorkspaceQuerySnapshot::search(QueryRequest request, bool prefer_worktree) const {
  request.prefer_worktree_for_git_head_blob = prefer_worktree;
  SearchResults results = base->search(request, overlay ? overlay->paths() : PathSet());
  if (overlay) {
    if (const auto limit = remaining_limit(request, results)) {
      request.global_max_results = *limit;
      add_results(results, overlay->reader().search(request));
    }
  }
  const std::string before = repo_root.string() + "/";
  each_list(results, results, [&](auto& files, auto&) {
    for (auto& file : files) path_of(file).insert(0, before);
  });
  // add_results() has sorted only if the overlay was searched; what comes from the base alone is
  // put in order here.
  sort(results);
  return results;
}

}  // namespace brask::search
