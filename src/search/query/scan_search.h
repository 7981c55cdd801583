// scan_search: searches the files of a repository themselves, for as long as it has no index.
#pragma once

#include <filesystem>
#include <span>

#include "search/files/repository_files.h"
#include "search/query/query_request.h"
#include "search/query/search_results.h"

namespace brask::search {

// Looks into every text file at and below the roots that `options` and `filter` let through, and
// that can be read.
// Throws what search_documents() and scan_paths() throw.
SearchResults scan_search(const QueryConfig& query, std::span<const std::filesystem::path> roots,
                          const ScanOptions& options, const PathFilter* filter = nullptr);

}  // namespace brask::search
