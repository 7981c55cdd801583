// What a base snapshot says of itself, beside its manifests: "BASE_SNAPSHOT_META.json", which
// tells what its shards were built from, and "BASE_SNAPSHOT_KEY".
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask::search {

// The files of a commit are spread over a few shards, a segment each.
struct WorkspaceBaseSnapshotShardMetadata {
  std::uint32_t shard_id = 0;
  std::string fingerprint;  // of the files that it was built from
  std::string segment_id;
  std::uint64_t doc_count = 0;
  std::uint64_t size_bytes = 0;  // of the texts

  bool operator==(const WorkspaceBaseSnapshotShardMetadata&) const = default;

  static void fields(auto& f, auto& it) {
    f("shard_id", it.shard_id, required);
    f("fingerprint", it.fingerprint, required);
    f("segment_id", it.segment_id, required);
    f("doc_count", it.doc_count, required);
    f("size_bytes", it.size_bytes, required);
  }
};

struct WorkspaceBaseSnapshotMetadata {
  std::string snapshot_key;
  std::optional<std::string> revision;
  std::optional<std::string> tokenizer;  // "trigram" or "sparse-ngram"
  std::optional<std::uint64_t> doc_count;
  std::optional<std::string> head_commit;
  std::optional<std::string> config_fingerprint;
  std::optional<std::string> repo_root;
  std::vector<WorkspaceBaseSnapshotShardMetadata> shards;

  bool operator==(const WorkspaceBaseSnapshotMetadata&) const = default;

  static void fields(auto& f, auto& it) {
    f("snapshot_key", it.snapshot_key, required);
    f("revision", it.revision, null_when_absent);
    f("tokenizer", it.tokenizer, null_when_absent);
    f("doc_count", it.doc_count, null_when_absent);
    f("head_commit", it.head_commit, null_when_absent);
    f("config_fingerprint", it.config_fingerprint, null_when_absent);
    f("repo_root", it.repo_root, null_when_absent);
    f("shards", it.shards);
  }
};

// Both are files of the snapshot's directory, which must exist.
void write_base_metadata(const std::filesystem::path& snapshot,
                         const WorkspaceBaseSnapshotMetadata& metadata);

// Nothing when there is no such file. Throws AppError for a damaged one; `repo_path` is named
// in it.
std::optional<WorkspaceBaseSnapshotMetadata> read_base_metadata(
    const std::filesystem::path& snapshot, const std::filesystem::path& repo_path);

// The key alone; nothing when there is none.
std::optional<std::string> read_base_key(const std::filesystem::path& snapshot);

// The commit in a key: "abc" for "base-git-abc-1234".
std::optional<std::string> parse_snapshot_revision(std::string_view snapshot_key);

}  // namespace brask::search
