/*
 * Finds out which files of a repository a search looks into, and prepares and carries out the
 * emptying of the file cache for cold searches. list_files() joins what the index knows with what
 * has changed since its commit, then sorts the files on disk by that. search_cold() notes the
 * paths to forget and writes pending data to disk once, after which drop_from_cache() can be run
 * on them as often as needed.
 */
#include "search/bench/bench_repo.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <span>
#include <unordered_set>
#include <utility>

#include "base/async/descriptor.h"
#include "base/text/utf8.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/repositories/tree_search.h"
#include "search/workspace/git_queries.h"

namespace brask::search {

WorkspaceBaseSnapshotIndex base_index(const BuildConfig& build) {
  return {build, to_utf8(build.repo_path.native())};
}

BenchFiles list_files(const BuildConfig& build) {
  std::unordered_set<std::string> known;
  const auto reader = base_index(build).open_committed();
  reader->each_document(
      [&](const DocKeyView& key, const DocMetadata&) { known.emplace(key.logical_path); });
  // A server also knows what has changed since the commit.
  const GitBase* const source = git_base_of(reader->manifest());
  if (!source) throw bad_index("no base snapshot for " + build.repo_path.string());
  const bool with_ignored = build.corpus_mode == protocol::CorpusModeConfig::no_ignore;
  // The probe starts from the commit of the index, which needn't be the one that is checked out
  // now.
  WorktreeProbe now = probe_worktree(build.repo_path, source->head_commit, with_ignored);
  // Deleted files may stay in `known` without harm, because the result is made from files found on
  // the disk.
  for (auto* paths : {&now.changes.added, &now.changes.modified}) {
    for (std::string& path : *paths) known.insert(std::move(path));
  }
  // It looks into the files themselves where no index can have them.
  std::ranges::move(untold_paths(build.repo_path).apart, std::back_inserter(now.apart));

  BenchFiles files;
  const std::string& root = build.repo_path.native();
  for (const auto& file : scan_paths(std::span(&build.repo_path, 1), files_of(build))) {
    // The scan starts at root, so its paths lie within it and there is a value to take.
    const std::string_view below = *path_within(root, file.path);
    // A file counts as searched if the index or the changes name it, or if it lies in a place that
    // is searched apart: "vendor/lib" covers "vendor/lib/a.c".
    const bool is_searched = known.contains(repo_relative_path(file.path, root)) ||
                             std::ranges::any_of(now.apart, [&](const std::string& place) {
                               return path_within(place, below).has_value();
                             });
    (is_searched ? files.searched : files.others).emplace_back(below);
  }
  return files;
}

void search_cold(BenchRepo& repo, const std::vector<std::string>& searched,
                 const std::string& label) {
  const std::filesystem::path& index = repo.build.storage_root;
  // The paths are added to those that `repo` already has, so a second call would list them twice.
  for (const std::string& file : searched) repo.cached_files.push_back(repo.build.repo_path / file);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(index)) {
    if (entry.is_regular_file()) repo.cached_index.push_back(entry.path());
  }
  if (repo.cached_files.empty()) throw bad_index("no benchmark files found for " + label);
  ::sync();  // the cache keeps what isn't on the disk yet
}

void drop_from_cache(const std::vector<std::string>& files) {
  for (const std::string& path : files) {
    // Servers remove files of their index.
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // Offset 0 with length 0 means the whole file. A file that can't be opened is passed over.
    if (file) ::posix_fadvise(file.get(), 0, 0, POSIX_FADV_DONTNEED);
  }
}

}  // namespace brask::search
