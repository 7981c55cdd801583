// WorkspaceBaseSnapshotIndex: what keeps a snapshot small after many advances.
#include <algorithm>
#include <iostream>
#include <utility>

#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/index/manifest_store.h"
#include "search/index/merge.h"
#include "search/index/reclaimer.h"
#include "search/workspace/base_snapshot.h"
#include "search/workspace/candidate_id.h"
#include "search/workspace/head_cache.h"
#include "search/workspace/stopwatch.h"

namespace brask::search {

namespace {

bool has(const auto& ids, const std::string& id) { return std::ranges::count(ids, id) > 0; }

std::uint64_t all_bytes(const Manifest& manifest) {
  return bytes_of(manifest.active_segments) + bytes_of(manifest.active_delete_segments);
}

// Counts afresh from what is active: each live segment outside the foundation adds to depth and
// bytes, while delete segments add bytes only. With foundation A and active A (100 bytes), B (10)
// and C (5), plus 3 bytes of deletes, the depth is 2 and the bytes are 18.
void count_deltas(const Manifest& manifest, GitBase& source) {
  source.delta_depth = 0;
  source.delta_bytes = bytes_of(manifest.active_delete_segments);
  for (const SegmentRef& segment : manifest.active_segments) {
    if (has(source.foundation_segment_ids, segment.id)) continue;
    ++source.delta_depth;
    source.delta_bytes += segment.size_bytes;
  }
}

}  // namespace

// Holds the lock from start to end, and each round picks its task from the manifest that the round
// before has published. As every merge is published by itself, cancelling loses only the one at
// work; those before it stay.
std::uint64_t WorkspaceBaseSnapshotIndex::compact_base_deltas(const BaseDeltaMergePolicy& limits,
                                                              std::size_t cached_heads) const {
  const FileLock lock = this->lock();
  ManifestStore manifests(root_);
  SegmentStore segments(root_, config_.tokenizer_options());
  DeleteStore deletes(root_);
  Stopwatch whole;
  std::uint64_t merges = 0, live_count = 0, delete_count = 0, input = 0, output = 0;
  Manifest manifest = manifests.load_current();
  while (const auto task = limits.pick_merge(manifest)) {
    throw_if_cancelled();
    Stopwatch watch;
    const MergeResult merged = execute_merge(*task, manifest, segments, deletes);
    // Has to be taken before replace_merged changes the manifest.
    const std::uint64_t before = all_bytes(manifest);
    replace_merged(manifest, *task, merged);
    const std::uint64_t output_bytes = bytes_of(merged.segments) + bytes_of(merged.delete_segments);
    // What went in is what vanished from the total, with the output added back: 100 bytes before,
    // 90 after and 20 written make 30 read.
    const std::uint64_t input_bytes = before + output_bytes - all_bytes(manifest);

    GitBase source = *git_base_of(manifest);
    // Must come before the new id is set below, or the manifest would name itself as its parent.
    source.parent_manifest_id = manifest.manifest_id;
    count_deltas(manifest, source);
    manifest.source = std::move(source);
    // Carries the generation that was merged from: at generation 7 the name has "g7" and the
    // manifest itself then gets 8. The nonce keeps names apart.
    manifest.manifest_id =
        "manifest-compact-g" + std::to_string(manifest.generation) + "-" + next_candidate_nonce();
    ++manifest.generation;
    manifest.created_at_unix_ms = static_cast<std::uint64_t>(unix_milliseconds());
    manifests.publish(manifest);

    ++merges;
    live_count += task->segment_ids.size();
    delete_count += task->delete_segment_ids.size();
    input += input_bytes;
    output += output_bytes;
    std::clog << fill_in(
        "[quarrix][base-compaction-metrics] stage=merge elapsed_ms={} live_segments={} "
        "delete_segments={} input_bytes={} output_bytes={}\n",
        milliseconds(watch.lap()), task->segment_ids.size(), task->delete_segment_ids.size(),
        input_bytes, output_bytes);
  }
  // A merge gives the same commit a new manifest id, so the cache has to learn of it, or it would
  // go on naming the manifest from before.
  remember(manifest, cached_heads);
  std::clog << fill_in(
      "[quarrix][base-compaction-metrics] stage=complete elapsed_ms={} merge_tasks={} "
      "live_segments={} delete_segments={} input_bytes={} output_bytes={}\n",
      milliseconds(whole.lap()), merges, live_count, delete_count, input, output);
  return merges;
}

void WorkspaceBaseSnapshotIndex::remember_active_head(std::size_t cached_heads) const {
  if (cached_heads == 0) return;
  // Tries once and doesn't wait, unlike lock(). Holding it also keeps the current manifest from
  // changing between the look and the entry.
  const auto lock = with_io_errors([&] { return FileLock::try_acquire(lock_path()); });
  if (!lock) return;
  const Manifest manifest = ManifestStore(root_).load_current();
  const auto is_current = [&](const HeadManifestCacheEntry& entry) {
    return entry.manifest_id == manifest.manifest_id;
  };
  // Compares manifest ids and not commits, so a snapshot that was merged since is entered again,
  // while a repeated call writes nothing.
  if (std::ranges::none_of(read_head_cache(root_), is_current)) remember(manifest, cached_heads);
}

std::size_t WorkspaceBaseSnapshotIndex::vacuum_base_artifacts() const {
  const FileLock lock = this->lock();
  ManifestStore manifests(root_);
  SegmentStore segments(root_, config_.tokenizer_options());
  DeleteStore deletes(root_);
  Pins pins;
  // Manifests of remembered heads aren't current, so without a pin they would count as garbage and
  // going back to them would fail. The cache is read under the lock, so no writer adds a head in
  // between.
  for (const HeadManifestCacheEntry& entry : read_head_cache(root_)) {
    pins.manifests.insert(entry.manifest_id);
  }
  const std::vector<GcCandidate> plan = plan_with_pins(root_, manifests, pins);
  execute(plan, manifests, segments, deletes);
  return plan.size();
}

}  // namespace brask::search
