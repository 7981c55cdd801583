// WorkspaceBaseSnapshotIndex: the index of a repository as a commit has it.
//
// It lies in "base-snapshot" below the storage root. A build indexes the commit at HEAD; when
// HEAD moves, only the difference is added. Whoever writes, in whatever process, holds the
// build lock and switches to a new manifest as the last step, so that readers, who need no
// lock, and who come after a crash find the old state or the new one.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "base/files/file_lock.h"
#include "search/index/manifest.h"
#include "search/index/merge.h"
#include "search/query/index_snapshot_reader.h"
#include "search/workspace/base_metadata.h"
#include "search/workspace/base_shards.h"
#include "search/workspace/build_config.h"

namespace brask::search {

struct BaseSnapshotBuildOptions {
  ProgressCallback on_progress = [](const IndexProgress&) {};
  bool force_rebuild = false;  // also of what seems to be right
};

struct BaseSnapshotBuildResult {
  std::uint64_t document_count = 0;
  bool reused = false;  // it was there already
};

// What it took to get from one commit to another.
struct BaseAdvanceResult {
  std::string from_head;
  std::string parent_manifest_id;
  std::string candidate_manifest_id;  // that is current now
  std::uint64_t added = 0;            // paths that differ
  std::uint64_t modified = 0;
  std::uint64_t deleted = 0;
  std::uint64_t tokenized = 0;  // the texts among those that were read
  std::uint64_t deleted_docs = 0;
  std::uint64_t delta_bytes = 0;
  bool cache_hit = false;  // the commit was at HEAD before, and nothing had to be read

  std::uint64_t git_blobs() const { return added + modified; }  // that were read
  std::uint64_t paths() const { return git_blobs() + deleted; }
};

// The commit that a manifest stands for; nothing when it stands for none.
inline const GitBase* git_base_of(const Manifest& manifest) {
  return manifest.source ? manifest.source->as<GitBase>() : nullptr;
}

// The texts of a base snapshot are those of its commit.
OutsideTexts texts_of(const Manifest& manifest, const std::filesystem::path& repo_root);

// Everything throws AppError, or what git_queries.h throws. All waits and all long work can
// be cancelled, which leaves what is there as it was.
class WorkspaceBaseSnapshotIndex {
 public:
  // `repo_id` stands in the keys of the documents.
  WorkspaceBaseSnapshotIndex(const BuildConfig& config, std::string repo_id);

  const std::filesystem::path& index_root() const { return root_; }

  // Makes sure that the snapshot is that of HEAD. What hasn't changed isn't built again.
  BaseSnapshotBuildResult build(const BaseSnapshotBuildOptions& options = {}) const;

  // The same by the difference to the commit that the snapshot has, which must exist.
  // `cached_heads` is the number of commits that can be gone back to for nothing.
  BaseAdvanceResult advance_to_head(const std::string& commit, std::size_t cached_heads) const;

  // Folds differences together where they have become too many. Gives how many times.
  std::uint64_t compact_base_deltas(const BaseDeltaMergePolicy& limits,
                                    std::size_t cached_heads) const;

  // Sees to it that the commit of the snapshot is among those that can be gone back to. Does
  // nothing while somebody else is writing.
  void remember_active_head(std::size_t cached_heads) const;

  // Removes what neither the snapshot nor the remembered heads need. Gives how much.
  std::size_t vacuum_base_artifacts() const;

  // What the snapshot was made from; nothing when there is none.
  std::optional<WorkspaceBaseSnapshotMetadata> read_snapshot_metadata() const;

  // Has the manifest tell what it was made from, which those of older versions don't.
  void ensure_manifest_source_identity() const;

  // The snapshot as it is now. An empty one when there is none.
  std::shared_ptr<const IndexSnapshotReader> open_committed() const;

 private:
  std::filesystem::path lock_path() const {
    return config_.storage_root / "base-snapshot.build.lock";
  }
  FileLock lock() const;
  // An index that came with a clone is anybody's, and may lead anywhere.
  void refuse_tracked() const;
  std::string snapshot_key(const std::string& commit) const;
  std::shared_ptr<const IndexSnapshotReader> open(const Manifest& manifest) const;
  bool can_open(const WorkspaceBaseSnapshotShardMetadata& shard) const;
  // Gives the number of documents.
  std::uint64_t rebuild(const std::string& commit,
                        const std::vector<WorkspaceBaseSnapshotShardMetadata>& known,
                        const BaseSnapshotBuildOptions& options) const;
  void remember(const Manifest& manifest, std::size_t cached_heads) const;
  std::optional<Manifest> remembered_manifest(const std::string& commit,
                                              std::size_t cached_heads) const;

  const BuildConfig config_;
  const std::string repo_id_;
  const std::string repo_root_;    // as text, the same by whatever path
  const std::string fingerprint_;  // of the configuration
  const std::filesystem::path root_;
};

}  // namespace brask::search
