/*
 * Swaps whole, unchanging snapshots into shared state and tells which files the living ones still
 * need. Each published snapshot is also remembered weakly, so one that was replaced still counts
 * while a reader holds it.
 */
#include "search/index/snapshots.h"

namespace brask::search {

void SharedSnapshotState::publish(std::shared_ptr<const Snapshot> State::*place,
                                  Snapshot snapshot) {
  // In the end this is the replaced one, which may be large, and so goes after the lock.
  auto published = std::make_shared<const Snapshot>(std::move(snapshot));
  const auto state = state_.lock();
  std::erase_if(state->held, [](const auto& other) { return other.expired(); });
  state->held.push_back(published);
  std::swap((*state).*place, published);
}

Pins SharedSnapshotState::pins() const {
  std::vector<std::shared_ptr<const Snapshot>> held;
  // The strong pointers gathered here outlive the lock: the manifests are read without blocking
  // others, and a snapshot whose last holder leaves meanwhile isn't destroyed under it.
  for (const auto now = state_.lock(); const auto& snapshot : now->held) {
    if (auto alive = snapshot.lock()) held.push_back(std::move(alive));
  }
  Pins pins;
  for (const auto& snapshot : held) {
    const Manifest& manifest = snapshot->manifest;
    pins.manifests.insert(manifest.manifest_id);
    for (const SegmentRef& segment : manifest.active_segments) pins.segments.insert(segment.id);
    for (const DeleteSegmentRef& segment : manifest.active_delete_segments) {
      pins.delete_segments.insert(segment.id);
    }
  }
  return pins;
}

}  // namespace brask::search
