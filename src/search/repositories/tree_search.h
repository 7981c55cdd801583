// search_tree: searches the files of a working tree themselves, while there is no index that
// one could trust.
#pragma once

#include <filesystem>
#include <vector>

#include "search/files/path_filter.h"
#include "search/files/repository_files.h"
#include "search/query/query_request.h"
#include "search/query/search_results.h"
#include "search/workspace/build_config.h"

namespace brask::search {

// The files of the working tree that belong to the index.
ScanOptions files_of(const BuildConfig& config);

struct TreeSearchResult {
  protocol::SearchBackend backend{};
  SearchResults results;
};

// With ripgrep, or on our own where that fails. Gives absolute paths, each list in their order.
// `filter` is for these roots and more, and may be missing. Throws what scan_search() throws.
TreeSearchResult search_tree(const BuildConfig& config, const QueryConfig& query,
                             const std::vector<std::filesystem::path>& roots,
                             const PathFilter* filter);

}  // namespace brask::search
