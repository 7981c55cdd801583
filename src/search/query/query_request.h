// QueryRequest: what to search for in an index, and in which of its documents.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "search/protocol/requests.h"

namespace brask::search {

using QueryConfig = protocol::QuerySpec;
using SearchMode = protocol::SearchModeConfig;

// A search for lines gives no more than these, unless its query says otherwise.
inline constexpr std::uint64_t kMostLines = 10'000;

// How many results a query wants at most: matching lines, or files in the other modes.
inline std::uint64_t limit_of(const QueryConfig& query) {
  const bool lines = query.search_mode == SearchMode::line_matches;
  const std::uint64_t limit = query.global_max_results.value_or(lines ? kMostLines : 0);
  return limit > 0 ? limit : UINT64_MAX;
}

struct QueryRequest : QueryConfig {
  // Whether to look into a file, by its path within the repository. Without it, into all.
  std::function<bool(std::string_view path)> path_filter;
  // Read files that haven't changed since the commit from the working tree, not from git.
  bool prefer_worktree_for_git_head_blob = false;
};

}  // namespace brask::search
