// BenchRepo: a repository whose index is there, ready to be searched.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "search/bench/bench_config.h"
#include "search/workspace/base_snapshot.h"

namespace brask::search {

// The files whose caching a cold search is about.
struct BenchCachePaths {
  std::vector<std::string> files;
  std::vector<std::string> index_files;
};

struct BenchRepo {
  BuildConfig build;
  std::filesystem::path target;  // what is searched of it; empty for all
  bool is_sample = false;        // has only some of the corpus's files
  std::optional<BenchCachePaths> cache_paths;
};

WorkspaceBaseSnapshotIndex base_index(const BuildConfig& build);

// Both throw AppError when there is nothing that could be searched; `label` is named then.
BenchCachePaths collect_cache_paths(const BuildConfig& build, const std::string& label);

// What is written to the disk already leaves the system's cache. Parts of the index that a
// running server has mapped stay.
void drop_from_cache(const std::vector<std::string>& files);

}  // namespace brask::search
