// WorkspaceBaseSnapshotIndex::build()
#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/index/manifest_store.h"
#include "search/workspace/base_snapshot.h"
#include "search/workspace/git_head.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;
using protocol::TaskPhase;
using ShardMetadata = WorkspaceBaseSnapshotShardMetadata;

// rebuild() makes its directory names with this prefix and remove_leftovers() finds them by it, so
// both have to use the same one.
constexpr std::string_view kStaging = "base-snapshot.build-";

// Removes what builds that died have left. The build lock keeps others from using such names.
void remove_leftovers(const fs::path& storage_root) {
  for (const fs::directory_entry& entry : fs::directory_iterator(storage_root)) {
    const std::string name = entry.path().filename();
    // A leftover that can't be removed doesn't stop the build: the next one will try again.
    std::error_code ignored;
    if (name.starts_with(kStaging) || name.starts_with("base-snapshot.stale-")) {
      fs::remove_all(entry.path(), ignored);
    }
  }
}

// Another segment that has the name already may be in use: the two change places in one step, where
// the file system can do that.
void move_segment(const fs::path& from, const fs::path& to) {
  // A plain rename fails when a directory with files in it has the name already. After an exchange
  // the older segment lies at `from`, in the staging directory, and goes when rebuild() removes
  // that.
  if (::rename(from.c_str(), to.c_str()) == 0 ||
      ::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_EXCHANGE) == 0) {
    return;
  }
  with_io_errors([&] {
    fs::remove_all(to);
    fs::rename(from, to);
  });
}

// The sequence numbers are those that build_shard() gives to writer.finish(): a base segment is
// written in one go, so it begins and ends at 1.
SegmentRef segment_of(const ShardMetadata& shard) {
  return {.id = shard.segment_id,
          .min_seq_no = 1,
          .max_seq_no = 1,
          .doc_count = static_cast<std::uint32_t>(shard.doc_count),
          .size_bytes = shard.size_bytes};
}

// Later than all that are there, and with an id that none of them has.
std::uint64_t next_generation(const ManifestStore& manifests) {
  // Takes the last manifest of the list for the newest, so it relies on the list being in the
  // order of generations. With generations 3 and 5 there, it tries 6; if a manifest has the id
  // made from 6 already, whatever its own generation, it takes 7.
  const std::vector<ManifestMeta> all = manifests.list_manifests();
  std::uint64_t next = all.empty() ? 1 : all.back().generation + 1;
  while (std::ranges::count(all, manifest_id_of(next), &ManifestMeta::manifest_id) > 0) ++next;
  return next;
}

}  // namespace

// Holds the build lock from the first line to the last. Gives back the snapshot that is there if
// it was made from the same commit, settings and repository and still opens; otherwise rebuild()
// makes one, with as many of the old shards as still fit. The result tells the number of
// documents, and whether the snapshot was reused.
BaseSnapshotBuildResult WorkspaceBaseSnapshotIndex::build(
    const BaseSnapshotBuildOptions& options) const {
  // Comes first, as lock() also refuses a storage directory that git tracks, and creates it when
  // there is none: remove_leftovers() lists it later.
  const FileLock lock = this->lock();
  options.on_progress({TaskPhase::scanning, "Resolving base snapshot"});
  const auto commit = resolve_git_head(config_.repo_path);
  if (!commit) {
    throw bad_index("base snapshot build requires a Git HEAD commit for " +
                    config_.repo_path.string());
  }
  // Stays empty for a forced rebuild, so that no old shard is taken over and every one is built.
  std::optional<WorkspaceBaseSnapshotMetadata> known;
  if (!options.force_rebuild) {
    try {
      // The key holds the commit and the fingerprint of the settings, but not the repository's
      // path, which is why that is compared by itself.
      known = read_snapshot_metadata();
      // A build that died before its last step has left metadata, but no manifest.
      if (known && known->snapshot_key == snapshot_key(*commit) && known->repo_root == repo_root_ &&
          known->doc_count && git_base_of(open_committed()->manifest())) {
        options.on_progress({TaskPhase::finalizing, "Reused existing base snapshot shard", 1, 1});
        return {*known->doc_count, true};
      }
    } catch (const AppError&) {
      // What can't be read is made anew.
      known = std::nullopt;
    }
  }
  options.on_progress({TaskPhase::scanning, "Preparing HEAD-aligned files for base shard"});
  // Another commit is no reason to drop the old shards: a commit that edits one file changes the
  // fingerprint of one shard, and the others can be kept. With other settings or another
  // repository none of them is kept.
  if (known && (known->config_fingerprint != fingerprint_ || known->repo_root != repo_root_)) {
    known = std::nullopt;
  }
  const std::uint64_t count =
      rebuild(*commit, known ? std::move(known->shards) : std::vector<ShardMetadata>(), options);
  options.on_progress({TaskPhase::finalizing, "Published base snapshot shard", 1, 1});
  return {count, false};
}

// Puts the segments in place first, then the metadata, and publishes the manifest last, so that a
// new manifest isn't current before all that it names is there.
std::uint64_t WorkspaceBaseSnapshotIndex::rebuild(const std::string& commit,
                                                  const std::vector<ShardMetadata>& known,
                                                  const BaseSnapshotBuildOptions& options) const {
  // Lies in the storage directory, as `root_` does, since a rename can't go from one file system
  // to another.
  const fs::path staging =
      config_.storage_root / (std::string(kStaging) + std::to_string(::getpid()) + "-" +
                              std::to_string(unix_nanoseconds()));
  // However this ends: it may be because the disk is full.
  const struct End {
    // A reference, so `staging` has to be declared before `end` and outlive it. The destructor may
    // run while an exception is on its way, hence the error code in place of a throwing call.
    const fs::path& staging;
    ~End() {
      std::error_code ignored;
      fs::remove_all(staging, ignored);
    }
  } end{staging};
  with_io_errors([&] {
    // Has to come before the staging directory is made, whose name has the same prefix: it would
    // be removed too.
    remove_leftovers(config_.storage_root);
    fs::create_directories(staging);
    fs::create_directories(root_ / "segments");
  });

  CommitTexts texts(config_, commit);
  std::vector<BaseShard> shards = split_into_shards(commit_files(config_, commit));
  std::vector<ShardMetadata> built;
  // Sorts out as it erases: a shard whose segment is known and still opens goes to `built`, and
  // `shards` keeps those that must be built. The segment id contains the fingerprint of the files,
  // so the same id stands for the same paths and contents.
  std::erase_if(shards, [&](const BaseShard& shard) {
    const auto same = std::ranges::find(known, shard.segment_id(), &ShardMetadata::segment_id);
    if (same == known.end() || !can_open(*same)) return false;
    built.push_back(*same);
    return true;
  });
  // Nothing is moved before all the shards are built, so a build that fails or is cancelled on the
  // way leaves the segments in `root_` as they were.
  for (ShardMetadata& shard :
       build_shards(staging, config_, repo_id_, shards, texts, options.on_progress)) {
    move_segment(staging / shard.segment_id, root_ / "segments" / shard.segment_id);
    built.push_back(std::move(shard));
  }
  // The reused shards stand before the new ones: with 0 and 4 reused and 2 built, this turns 0, 4,
  // 2 into 0, 2, 4, the order for manifest and metadata.
  std::ranges::sort(built, {}, &ShardMetadata::shard_id);

  const auto writing = [&](std::uint64_t step, std::string message) {
    options.on_progress({TaskPhase::writing, std::move(message), step, 3});
  };
  writing(0, fill_in("Writing base snapshot shard manifest for {} segment(s)", built.size()));
  ManifestStore manifests(root_);
  Manifest manifest;
  manifest.generation = next_generation(manifests);
  manifest.manifest_id = manifest_id_of(manifest.generation);
  manifest.created_at_unix_ms = static_cast<std::uint64_t>(unix_milliseconds());
  // A commit without any text has no segments, and so nothing with sequence number 1 to commit.
  manifest.committed_seq_no = manifest.refreshed_seq_no = built.empty() ? 0 : 1;
  manifest.schema_fingerprint = kBaseSnapshotSchema;
  GitBase source{
      .head_commit = commit, .config_fingerprint = fingerprint_, .repo_root = repo_root_};
  for (const ShardMetadata& shard : built) {
    manifest.active_segments.push_back(segment_of(shard));
    source.document_count += shard.doc_count;
    source.foundation_segment_ids.push_back(shard.segment_id);
  }
  writing(1, "Writing base snapshot metadata");
  // Kept apart because `source` is moved into the manifest before the count is returned.
  const std::uint64_t document_count = source.document_count;
  // `built` is moved away here, so the loop that fills the manifest from it has to come before.
  write_base_metadata(root_, {.snapshot_key = snapshot_key(commit),
                              .revision = commit,
                              .tokenizer = config_.tokenizer_name(),
                              .doc_count = document_count,
                              .head_commit = commit,
                              .config_fingerprint = fingerprint_,
                              .repo_root = repo_root_,
                              .shards = std::move(built)});
  writing(2, "Publishing base snapshot");
  manifest.source = std::move(source);
  manifests.publish(manifest);
  writing(3, "Published base snapshot");
  return document_count;
}

// Tries the segment as it lies on the disk, since metadata may name one that is gone or damaged.
// An AppError means only that rebuild() builds this shard again; other exceptions pass through.
bool WorkspaceBaseSnapshotIndex::can_open(const ShardMetadata& shard) const {
  try {
    SegmentStore segments(root_, config_.tokenizer_options());
    segments.open_segment(segment_of(shard));
    segments.refuse_old_terms({segment_of(shard)});
    return true;
  } catch (const AppError&) {
    return false;
  }
}

}  // namespace brask::search
