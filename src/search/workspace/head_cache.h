// HeadManifestCache: "HEAD_MANIFESTS.json", which remembers the manifests of the commits that
// were at HEAD lately, so that going back to one costs nothing.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask::search {

struct HeadManifestCacheEntry {
  std::string head_commit;
  std::string manifest_id;
  std::string config_fingerprint;
  std::string repo_root;
  std::uint64_t last_used_unix_secs = 0;

  static void fields(auto& f, auto& it) {
    f("head_commit", it.head_commit, required);
    f("manifest_id", it.manifest_id, required);
    f("config_fingerprint", it.config_fingerprint, required);
    f("repo_root", it.repo_root, required);
    f("last_used_unix_secs", it.last_used_unix_secs, required);
  }

  // Whether it is for the same commit, indexed in the same way.
  bool stands_for_same(const HeadManifestCacheEntry& other) const {
    return head_commit == other.head_commit && config_fingerprint == other.config_fingerprint &&
           repo_root == other.repo_root;
  }
};

// The last used comes first.
using HeadManifestCache = std::vector<HeadManifestCacheEntry>;

// Empty when the file of this snapshot is missing or makes no sense.
HeadManifestCache read_head_cache(const std::filesystem::path& snapshot);

// For the holder of the build lock, as is the next. Throws AppError.
void write_head_cache(const std::filesystem::path& snapshot, const HeadManifestCache& cache);

// Puts an entry in front, in place of one that stands for the same. Keeps `most` entries.
void remember_head(const std::filesystem::path& snapshot, HeadManifestCacheEntry entry,
                   std::size_t most);

}  // namespace brask::search
