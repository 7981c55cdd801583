// WorkspaceBaseSnapshotIndex::advance_to_head()
#include <algorithm>
#include <atomic>
#include <iostream>
#include <iterator>
#include <span>
#include <unordered_set>
#include <utility>

#include "base/async/parallel.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/index/crc32.h"
#include "search/index/delete_store.h"
#include "search/index/manifest_store.h"
#include "search/index/segment_writer.h"
#include "search/workspace/base_snapshot.h"
#include "search/workspace/candidate_id.h"
#include "search/workspace/git_queries.h"
#include "search/workspace/head_cache.h"
#include "search/workspace/stopwatch.h"

namespace brask::search {

namespace {

// The paths of both, by name.
std::vector<std::string> united(std::vector<std::string> paths,
                                const std::vector<std::string>& more) {
  // Duplicates stay, so the two lists must have no path in common, or it would be deleted or added
  // twice.
  std::ranges::copy(more, std::back_inserter(paths));
  std::ranges::sort(paths);
  return paths;
}

// Adds those of the files that are texts, and gives their bytes. They are read and taken apart
// on all processors, some at a time.
std::uint64_t add_texts(SegmentWriter& writer, const std::string& repo_id,
                        std::span<const std::string> paths, CommitTexts& texts,
                        TokenizerOptions tokenizer) {
  // Only this many texts and their terms are in memory at once.
  constexpr std::size_t kTogether = 128;
  struct Prepared {
    std::optional<std::string> text;
    std::vector<Term> terms;
  };
  std::uint64_t bytes = 0;
  for (; !paths.empty(); paths = paths.subspan(std::min(kTogether, paths.size()))) {
    std::vector<Prepared> prepared(std::min(kTogether, paths.size()));
    std::atomic<std::size_t> next = 0;
    // Small batches don't occupy every processor: 15 files ask for 1 worker, and a full batch of
    // 128 for at most 9.
    in_parallel(std::min(processor_count(), 1 + prepared.size() / 16), [&] {
      DocumentTerms terms(tokenizer);
      // The shared counter gives each index to one worker, which alone writes that slot, so
      // `prepared` needs no lock. `texts`, however, is read by several workers at once.
      for (std::size_t at; (at = next++) < prepared.size();) {
        throw_if_cancelled();
        Prepared& it = prepared[at];
        it.text = texts.read(paths[at]);
        if (it.text) it.terms = terms.of(*it.text);
      }
    });
    // The writer is used by this thread alone and gets the documents in the order of `paths`,
    // whichever worker was done first.
    for (std::size_t at = 0; at < prepared.size(); ++at) {
      const auto& [text, terms] = prepared[at];
      if (!text) continue;
      writer.add_document({repo_id, paths[at]}, {.size = text->size(), .crc32 = crc32(*text)},
                          DocSourceKind::inline_source, *text, terms);
      bytes += text->size();
    }
  }
  return bytes;
}

}  // namespace

// Makes the index stand for `commit` by adding to the current manifest instead of indexing
// everything again. A remembered manifest for that commit is simply published. Otherwise the Git
// diff decides what to do: old versions of deleted and modified files get delete records, and new
// versions of added and modified ones go into a new segment. Publishing comes after both are
// written, so an exception before it leaves the current manifest in force.
BaseAdvanceResult WorkspaceBaseSnapshotIndex::advance_to_head(const std::string& commit,
                                                              std::size_t cached_heads) const {
  Stopwatch whole;
  // Held until the return, so that no other holder of this lock can publish between loading the
  // current manifest and replacing it.
  const FileLock lock = this->lock();
  ManifestStore manifests(root_);
  Manifest manifest = manifests.load_current();
  if (!manifest.source) throw bad_index("base manifest is missing Git source identity");
  if (!git_base_of(manifest)) throw bad_index("active manifest is not a Git base manifest");
  GitBase source = *git_base_of(manifest);
  // Unchanged documents are kept as they are, so they must come from the same configuration as the
  // new ones.
  if (source.config_fingerprint != fingerprint_) {
    throw bad_index("base snapshot was built with another configuration");
  }
  // The candidate starts as the current manifest, which is the right answer if the head hasn't
  // moved.
  BaseAdvanceResult result{.from_head = source.head_commit,
                           .parent_manifest_id = manifest.manifest_id,
                           .candidate_manifest_id = manifest.manifest_id};
  if (source.head_commit == commit) return result;
  // The lookup comes before the current manifest is remembered, so that its answer doesn't depend
  // on what that does to the cache. Remembering the current one makes a later return to its commit
  // cheap.
  const auto remembered = remembered_manifest(commit, cached_heads);
  remember(manifest, cached_heads);
  if (remembered) {
    manifests.publish(*remembered);
    remember(*remembered, cached_heads);
    result.candidate_manifest_id = remembered->manifest_id;
    result.cache_hit = true;
    return result;
  }

  Stopwatch watch;
  const GitCommitDiff diff = commit_diff_paths(config_.repo_path, source.head_commit, commit);
  const Duration diff_time = watch.lap();

  std::unordered_set<std::string> present;
  // The diff also names files that were never indexed, such as those that aren't texts. Only
  // documents that are really there get a delete record, and the document count below relies on
  // that.
  open(manifest)->each_document(
      [&](DocKeyView key, const DocMetadata&) { present.emplace(key.logical_path); });
  std::vector<DeleteRecord> deletes;
  const std::uint64_t delete_number = manifest.committed_seq_no + 1;
  for (std::string& path : united(diff.deleted, diff.modified)) {
    if (present.contains(path)) deletes.push_back({{repo_id_, std::move(path)}, delete_number});
  }
  // New documents come one number after the deletes, so that the delete of a modified file's old
  // text precedes its new text. After a committed number of 7, deletes get 8 and documents 9;
  // without deletes, documents get 8.
  const std::uint64_t live_number = delete_number + !deletes.empty();
  const Duration lookup_time = watch.lap();

  // The nonce keeps the names apart when the same two commits are built more than once.
  const std::string id = result.from_head + "-" + commit + "-" + next_candidate_nonce();
  const std::string segment_id = "seg-delta-" + id;
  SegmentWriter writer(root_ / "segments" / segment_id);
  CommitTexts texts(config_, commit);
  std::vector<std::string> paths = united(diff.added, diff.modified);
  std::erase_if(paths, [&](const std::string& path) { return !is_indexed_path(config_, path); });
  SegmentRef live{.id = segment_id, .min_seq_no = live_number, .max_seq_no = live_number};
  // The sum of the text sizes, not the size of the segment's files.
  live.size_bytes = add_texts(writer, repo_id_, paths, texts, config_.tokenizer_options());
  const Duration read_time = watch.lap();

  // Without a segment, as may happen when files were only deleted, the manifest gets no reference
  // to one.
  if (const auto segment = writer.finish(
          {.segment_id = segment_id, .min_seq_no = live_number, .max_seq_no = live_number})) {
    live.doc_count = segment->doc_count;
    manifest.active_segments.push_back(live);
  }
  // The size is set to 0 because it is added to the delta even if nothing was deleted.
  DeleteSegmentRef deleted{.size_bytes = 0};
  if (!deletes.empty()) {
    deleted = DeleteStore(root_).write_delete_segment("del-delta-" + id, deletes);
    manifest.active_delete_segments.push_back(deleted);
  }
  const Duration write_time = watch.lap();

  result.added = diff.added.size();
  result.modified = diff.modified.size();
  result.deleted = diff.deleted.size();
  result.tokenized = live.doc_count;
  result.deleted_docs = deletes.size();
  result.delta_bytes = live.size_bytes + deleted.size_bytes;

  manifest.manifest_id = "manifest-base-" + id;
  ++manifest.generation;
  manifest.created_at_unix_ms = static_cast<std::uint64_t>(unix_milliseconds());
  manifest.committed_seq_no = manifest.refreshed_seq_no = live_number;
  source.head_commit = commit;
  // A modified file that was and stays indexed counts on both sides and changes nothing: 100
  // documents with 2 added, 3 modified and 1 deleted give 100 + 5 - 4 = 101.
  source.document_count += result.tokenized - result.deleted_docs;
  source.parent_manifest_id = result.parent_manifest_id;
  // Depth and bytes add up over all deltas on top of each other. A cache hit doesn't get here and
  // keeps the values of the manifest it publishes.
  ++source.delta_depth;
  source.delta_bytes += result.delta_bytes;
  manifest.source = std::move(source);
  manifests.publish(manifest);
  remember(manifest, cached_heads);
  result.candidate_manifest_id = manifest.manifest_id;

  // Values go in by position, so their order has to follow that of the names in the text.
  std::clog << fill_in(
      "[quarrix][base-delta-metrics] from={} to={} elapsed_ms={} diff_ms={} old_lookup_ms={} "
      "new_read_ms={} write_ms={} paths={} added={} modified={} deleted={} blobs={} tokenized={} "
      "deleted_docs={} delta_bytes={}\n",
      result.from_head, commit, milliseconds(whole.lap()), milliseconds(diff_time),
      milliseconds(lookup_time), milliseconds(read_time), milliseconds(write_time), result.paths(),
      result.added, result.modified, result.deleted, result.git_blobs(), result.tokenized,
      result.deleted_docs, result.delta_bytes);
  return result;
}

// The cache entry only leads to a manifest, which has to prove itself once loaded. Whatever is
// wrong with it counts as a miss, and the caller then builds the delta anew.
std::optional<Manifest> WorkspaceBaseSnapshotIndex::remembered_manifest(
    const std::string& commit, std::size_t cached_heads) const {
  HeadManifestCache cache = read_head_cache(root_);
  const HeadManifestCacheEntry wanted{
      .head_commit = commit, .config_fingerprint = fingerprint_, .repo_root = repo_root_};
  const auto entry =
      std::ranges::find_if(cache, [&](const auto& other) { return other.stands_for_same(wanted); });
  // A size of 0 turns the cache off, even if it still has a fitting entry.
  if (cached_heads == 0 || entry == cache.end()) return std::nullopt;
  try {
    Manifest manifest = ManifestStore(root_).load_manifest(entry->manifest_id);
    const GitBase* source = git_base_of(manifest);
    if (source && source->head_commit == commit && source->config_fingerprint == fingerprint_ &&
        source->repo_root == repo_root_) {
      // Opened only to find out whether it can be: an AppError from here makes it a miss before
      // anything is published.
      open(manifest);
      return manifest;
    }
  } catch (const AppError&) {
    // Something of it is gone or damaged.
  }
  return std::nullopt;
}

}  // namespace brask::search
