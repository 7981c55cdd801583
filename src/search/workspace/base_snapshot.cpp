/*
 * Opens, describes and locks the base snapshot in the directory "base-snapshot" of the storage.
 * The current manifest is what counts: readers are opened from it, and the description is taken
 * from its Git source, with the metadata files adding the shards or standing in when there is no
 * such source. Taking the lock and opening the committed snapshot both begin by refusing a storage
 * directory that git tracks. A manifest that has no source can be given one from the metadata,
 * which publishes a further generation with the same segments.
 */
#include "search/workspace/base_snapshot.h"

#include <utility>

#include "base/time/wall_clock.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/index/delete_store.h"
#include "search/index/manifest_store.h"
#include "search/workspace/candidate_id.h"
#include "search/workspace/git_blob_reader.h"
#include "search/workspace/git_head.h"
#include "search/workspace/git_look.h"
#include "search/workspace/head_cache.h"

namespace brask::search {

namespace {

// A reader with all that it needs.
struct OpenSnapshot {
  // Members are made in the order of their declaration, so `segments` and `deletes`, which the
  // reader is given, have to be declared before it.
  OpenSnapshot(const std::filesystem::path& root, TokenizerOptions tokenizer, OutsideTexts texts,
               const Manifest& manifest)
      : segments(root, tokenizer),
        deletes(root),
        reader(std::make_shared<const Snapshot>(Snapshot{.manifest = manifest}), segments, deletes,
               tokenizer, std::move(texts)) {}

  SegmentStore segments;
  DeleteStore deletes;
  IndexSnapshotReader reader;
};

}  // namespace

OutsideTexts texts_of(const Manifest& manifest, const std::filesystem::path& repo_root) {
  OutsideTexts texts{.repo_root = repo_root};
  if (const GitBase* source = git_base_of(manifest)) {
    // The pool is shared because a std::function has to be copyable: copies use the same pool. The
    // commit is copied into the function, which may outlive `manifest`.
    texts.read_git_blob = [blobs = std::make_shared<GitBlobReaderPool>(repo_root),
                           commit = source->head_commit](std::string_view path) {
      return blobs->read_blob(commit, path);
    };
  }
  return texts;
}

// The members below are made from `config_`, the normalized settings, so it has to be declared
// before them.
WorkspaceBaseSnapshotIndex::WorkspaceBaseSnapshotIndex(const BuildConfig& config,
                                                       std::string repo_id)
    : config_(config.normalized()),
      repo_id_(std::move(repo_id)),
      repo_root_(canonical_repo_root(config_.repo_path)),
      fingerprint_(base_snapshot_config_fingerprint(config_)),
      root_(config_.storage_root / "base-snapshot") {}

void WorkspaceBaseSnapshotIndex::refuse_tracked() const {
  std::error_code error;
  const auto storage = std::filesystem::weakly_canonical(config_.storage_root, error);
  const auto root = std::filesystem::canonical(config_.repo_path, error);
  const auto inside = path_within(root.native(), storage.native());
  // Storage that lies outside the repository isn't looked up in git.
  if (error || !inside || inside->empty()) return;
  const Output tracked = git_look(root, {"ls-files", "-z"}, {std::string(*inside)});
  // An empty list passes only if git itself succeeded: when it fails, nothing is known, and the
  // storage is refused as well.
  if (tracked.status.success() && tracked.text.empty()) return;
  throw bad_index("git tracks " + storage.string() +
                  ", so anybody may have written it: choose another --storage-root");
}

FileLock WorkspaceBaseSnapshotIndex::lock() const {
  // Before anything is created, so a refused directory is left as it is.
  refuse_tracked();
  return with_io_errors([&] {
    std::filesystem::create_directories(config_.storage_root);
    return FileLock::acquire(lock_path());
  });
}

std::string WorkspaceBaseSnapshotIndex::snapshot_key(const std::string& commit) const {
  return "base-git-" + commit + "-" + fingerprint_;
}

std::shared_ptr<const IndexSnapshotReader> WorkspaceBaseSnapshotIndex::open_committed() const {
  refuse_tracked();
  return ManifestStore(root_).with_current(
      [&](const Manifest& manifest) { return open(manifest); });
}

std::shared_ptr<const IndexSnapshotReader> WorkspaceBaseSnapshotIndex::open(
    const Manifest& manifest) const {
  const auto opened = std::make_shared<const OpenSnapshot>(
      root_, config_.tokenizer_options(), texts_of(manifest, config_.repo_path), manifest);
  opened->segments.refuse_old_terms(manifest.active_segments);
  // Points to the reader but owns the whole OpenSnapshot, so the stores live as long as somebody
  // holds the reader.
  return {opened, &opened->reader};
}

// Tries the manifest first, then the metadata file, then the key file. The manifest goes first
// because rebuild() writes the metadata before it publishes: a build that died between the two
// leaves a file that tells of a snapshot which never became current.
std::optional<WorkspaceBaseSnapshotMetadata> WorkspaceBaseSnapshotIndex::read_snapshot_metadata()
    const {
  const Manifest manifest = ManifestStore(root_).load_current();
  if (const GitBase* source = git_base_of(manifest)) {
    WorkspaceBaseSnapshotMetadata metadata{
        .snapshot_key = "base-git-" + source->head_commit + "-" + source->config_fingerprint,
        .revision = source->head_commit,
        .tokenizer = config_.tokenizer_name(),
        .doc_count = source->document_count,
        .head_commit = source->head_commit,
        .config_fingerprint = source->config_fingerprint,
        .repo_root = source->repo_root};
    // The manifest has no fingerprints of shards, so these come from the file. A damaged file
    // costs only the shards here.
    try {
      if (auto file = read_base_metadata(root_, config_.repo_path)) {
        metadata.shards = std::move(file->shards);
      }
    } catch (const AppError&) {
      // The shards will be built anew.
    }
    return metadata;
  }
  // Without a Git source the file is all there is, so its errors reach the caller; build() answers
  // them by building anew.
  if (auto metadata = read_base_metadata(root_, config_.repo_path)) return metadata;
  auto key = read_base_key(root_);
  if (!key) return std::nullopt;
  auto revision = parse_snapshot_revision(*key);
  // With neither settings nor a document count, this is never enough for build() to reuse
  // anything.
  return WorkspaceBaseSnapshotMetadata{.snapshot_key = *std::move(key),
                                       .revision = std::move(revision)};
}

// Works under the build lock, as it reads the current manifest and publishes the one that follows.
// A second call finds the source and changes nothing.
void WorkspaceBaseSnapshotIndex::ensure_manifest_source_identity() const {
  const FileLock lock = this->lock();
  ManifestStore manifests(root_);
  Manifest manifest = manifests.load_current();
  // Published generations start at 1, see next_generation(): 0 means that there is nothing to
  // complete.
  if (manifest.source || manifest.generation == 0) return;
  const auto metadata = read_base_metadata(root_, config_.repo_path);
  if (!metadata) return;

  // Throws instead of publishing a source with gaps, so the manifest stays as it was.
  const auto needed = [](const std::optional<std::string>& value, std::string_view name) {
    if (!value) throw bad_index("legacy base snapshot is missing " + std::string(name));
    return *value;
  };
  GitBase source;
  source.head_commit = needed(metadata->head_commit ? metadata->head_commit : metadata->revision,
                              "Git HEAD identity");
  source.config_fingerprint = needed(metadata->config_fingerprint, "config fingerprint");
  source.repo_root = needed(metadata->repo_root, "repository root");
  for (const SegmentRef& segment : manifest.active_segments) {
    source.document_count += segment.doc_count;
    source.foundation_segment_ids.push_back(segment.id);
  }
  // The sum over the segments serves only when the metadata has no count: segments of 3 and 4
  // documents then give 7.
  source.document_count = metadata->doc_count.value_or(source.document_count);
  // Has to be taken before the next statement overwrites the id.
  source.parent_manifest_id = manifest.manifest_id;
  manifest.manifest_id =
      "manifest-base-" + source.head_commit + "-migrated-" + next_candidate_nonce();
  ++manifest.generation;
  manifest.created_at_unix_ms = static_cast<std::uint64_t>(unix_milliseconds());
  manifest.source = std::move(source);
  manifests.publish(manifest);
}

void WorkspaceBaseSnapshotIndex::remember(const Manifest& manifest,
                                          std::size_t cached_heads) const {
  const GitBase* source = git_base_of(manifest);
  // A head can't be remembered without a commit, so such a manifest is passed over without an
  // error.
  if (!source) return;
  remember_head(root_,
                {.head_commit = source->head_commit,
                 .manifest_id = manifest.manifest_id,
                 .config_fingerprint = source->config_fingerprint,
                 .repo_root = source->repo_root},
                cached_heads);
}

}  // namespace brask::search
