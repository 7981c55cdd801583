// Builds the segments of a base snapshot: one for every shard, several at a time.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "search/protocol/status.h"
#include "search/workspace/base_metadata.h"
#include "search/workspace/build_config.h"
#include "search/workspace/commit_files.h"

namespace brask::search {

// How far a build is, for people.
struct IndexProgress {
  protocol::TaskPhase phase = protocol::TaskPhase::scanning;
  std::string message;
  std::uint64_t processed = 0;
  std::optional<std::uint64_t> total;
};
using ProgressCallback = std::function<void(const IndexProgress&)>;

struct BaseShard {
  std::uint32_t id = 0;
  std::vector<CommitFile> files;  // by path
  std::string fingerprint;        // of the files, by their names and contents

  std::string segment_id() const;
};

// A file always comes into the same shard. There are at most 16, and none is empty.
std::vector<BaseShard> split_into_shards(const std::vector<CommitFile>& files);

// Writes the segments into `directory`. Shards of which none of the files is text have none,
// and aren't in the result, which is in the order of the shards. Calls back here only.
//
// The documents have no text in the segments: it is read from the commit, or the working tree.
std::vector<WorkspaceBaseSnapshotShardMetadata> build_shards(
    const std::filesystem::path& directory, const BuildConfig& config, const std::string& repo_id,
    const std::vector<BaseShard>& shards, CommitTexts& texts, const ProgressCallback& on_progress);

}  // namespace brask::search
