// BenchRepo: a repository whose index is there, ready to be searched.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "search/bench/bench_config.h"
#include "search/workspace/base_snapshot.h"

namespace brask::search {

struct BenchRepo {
  BuildConfig build;
  std::filesystem::path target;  // what is searched of it; empty for all
  bool is_sample = false;        // has only some files of another one

  // Whole paths, for cold searches only: what has to leave the system's cache before each.
  std::vector<std::string> cached_files;
  std::vector<std::string> cached_index;
};

WorkspaceBaseSnapshotIndex base_index(const BuildConfig& build);

// The files of a working tree as it is now. Their paths are relative.
struct BenchFiles {
  std::vector<std::string> searched;  // by servers
  // Binary files, for instance, and those of repositories within this one.
  std::vector<std::string> others;
};

// The index has to be there. Throws AppError, or what scan_paths() and git_queries.h throw.
BenchFiles list_files(const BuildConfig& build);

// Makes the repository one for cold searches. Throws AppError when there is nothing to search;
// `label` is named then.
void search_cold(BenchRepo& repo, const std::vector<std::string>& searched,
                 const std::string& label);

// Parts of files that a server has mapped stay in the cache.
void drop_from_cache(const std::vector<std::string>& files);

}  // namespace brask::search
