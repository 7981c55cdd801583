// QueryRequest: what to search for, in which documents, and what to tell about them.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask::search {

enum class SearchMode { files_with_matches, line_matches, count_only, count_matches };

struct QueryConfig {
  std::string pattern;
  std::vector<std::string> patterns;  // if there are any, a match is one of these instead
  bool case_insensitive = false;
  bool multiline = false;  // a match may hold line feeds
  bool dot_matches_new_line = false;
  bool fixed_strings = false;
  bool word_regexp = false;
  bool line_regexp = false;
  std::uint64_t top_k_tokens = 6;
  std::optional<std::uint64_t> max_count;  // matching lines of one document
  // Lines of all documents in the mode line_matches, where 10,000 is the default; documents
  // in the others. 0 is no limit.
  std::optional<std::uint64_t> global_max_results;
  SearchMode search_mode = SearchMode::line_matches;
};

// Only documents that pass all of these. Empty ones let everything pass.
struct QueryFilters {
  std::vector<std::string> path_prefixes;  // whole folders or files
  std::vector<std::string> extensions;     // in lower case, as the documents have them
  std::optional<std::string> repo_id;
  std::function<bool(std::string_view path)> path_filter;  // several threads may ask it
};

struct QueryRequest : QueryConfig {
  QueryFilters filters;
  // Read files that haven't changed since the commit from the working tree, not from git.
  bool prefer_worktree_for_git_head_blob = false;
};

}  // namespace brask::search
