/*
 * Ties the stores, the snapshots and the writer of one index together. Opening loads the current
 * manifest, hands it to the writer and then reads the segments it names. Merges and vacuums take
 * turns through maintenance_, while the writer keeps its own locks for changes and commits.
 */
#include "search/index/index_engine.h"

#include "search/index/reclaimer.h"

namespace brask::search {

namespace {

// A crash may have left a manifest that never became current. Its number is taken.
std::uint64_t last_generation(const ManifestStore& manifests) {
  const auto all = manifests.list_manifests();
  // Counts on the list being in ascending order of generation.
  return all.empty() ? 0 : all.back().generation;
}

}  // namespace

IndexEngine::IndexEngine(const EngineConfig& config)
    : config_(config),
      manifests_(config.index_dir),
      segments_(config.index_dir, config.tokenizer),
      deletes_(config.index_dir),
      writer_(manifests_, segments_, deletes_, snapshots_, manifests_.load_current(),
              last_generation(manifests_)) {
  const Manifest manifest = snapshots_.committed()->manifest;
  for (const SegmentRef& segment : manifest.active_segments) segments_.open_segment(segment);
  for (const DeleteSegmentRef& segment : manifest.active_delete_segments) {
    deletes_.read_delete_segment(segment.id);
  }
}

void IndexEngine::force_merge(std::size_t max_segments) {
  {
    const auto held = maintenance_.lock();
    const Manifest current = manifests_.load_current();
    if (current.active_segments.size() > max_segments || !current.active_delete_segments.empty()) {
      merge(current, {ids_of(current.active_segments), ids_of(current.active_delete_segments)});
    }
  }
  // Only now that the block has released maintenance_, which vacuum() locks itself.
  vacuum();
}

bool IndexEngine::maybe_merge() {
  const auto held = maintenance_.lock();
  const Manifest current = manifests_.load_current();
  const auto task = config_.merge.pick_merge(current);
  if (task) merge(current, *task);
  return task.has_value();
}

void IndexEngine::merge(const Manifest& base, const MergeTask& task) {
  // base has to be the manifest from which the task was picked: when another has become current
  // since, the merge isn't installed.
  writer_.install_merge(base, task, execute_merge(task, base, segments_, deletes_));
}

std::size_t IndexEngine::vacuum() {
  const auto held = maintenance_.lock();
  return writer_.while_nothing_is_written([&] {
    const auto plan = plan_with_pins(config_.index_dir, manifests_, snapshots_.pins());
    execute(plan, manifests_, segments_, deletes_);
    return plan.size();
  });
}

}  // namespace brask::search
