#include "search/bench/bench_repo.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <span>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "search/files/repository_files.h"
#include "search/index/app_error.h"
#include "search/repositories/tree_search.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

std::vector<std::string> files_below(const fs::path& directory) {
  std::vector<std::string> files;
  std::error_code missing;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(directory, missing)) {
    if (entry.is_regular_file() && !entry.is_symlink()) files.push_back(entry.path());
  }
  std::ranges::sort(files);
  return files;
}

}  // namespace

WorkspaceBaseSnapshotIndex base_index(const BuildConfig& build) {
  return {build, to_utf8(build.repo_path.native())};
}

BenchCachePaths collect_cache_paths(const BuildConfig& build, const std::string& label) {
  BenchCachePaths paths{.index_files = files_below(build.storage_root)};
  for (RepositoryFile& file : scan_paths(std::span(&build.repo_path, 1), files_of(build))) {
    paths.files.push_back(std::move(file.path));
  }
  if (paths.files.empty()) throw bad_index("no benchmark files found for " + label);
  if (paths.index_files.empty()) {
    throw bad_index(fill_in("no bench runtime index files found under {} or {}",
                            build.storage_root.string(), base_index(build).index_root().string()));
  }
  ::sync();  // the cache keeps what isn't on the disk yet
  return paths;
}

void drop_from_cache(const std::vector<std::string>& files) {
  for (const std::string& path : files) {
    // Of the index some files go while a server runs.
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (file) ::posix_fadvise(file.get(), 0, 0, POSIX_FADV_DONTNEED);
  }
}

}  // namespace brask::search
