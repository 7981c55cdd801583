/*
 * Chooses the next merge from the sizes and sequence numbers in a manifest alone, and puts the
 * result of a merge into one. Each policy gives at most one task at a time, so further work shows
 * up only when it is asked again with the manifest that follows. Both look at deletions before
 * they count segments.
 */
#include <algorithm>
#include <utility>

#include "search/index/merge.h"

namespace brask::search {

namespace {

template <class Ref>
std::vector<Ref> oldest_first(std::vector<Ref> refs) {
  std::ranges::stable_sort(
      refs, {}, [](const Ref& ref) { return std::pair(ref.max_seq_no, ref.min_seq_no); });
  return refs;
}

// Sorts again after appending, since a merged segment may be older than some that stay. Ids that
// aren't in the list change nothing.
template <class Ref>
void replace(std::vector<Ref>& refs, const std::vector<std::string>& gone,
             const std::vector<Ref>& added) {
  std::erase_if(refs, [&](const Ref& ref) { return std::ranges::count(gone, ref.id) > 0; });
  refs.insert(refs.end(), added.begin(), added.end());
  refs = oldest_first(std::move(refs));
}

}  // namespace

void replace_merged(Manifest& manifest, const MergeTask& task, const MergeResult& result) {
  replace(manifest.active_segments, task.segment_ids, result.segments);
  replace(manifest.active_delete_segments, task.delete_segment_ids, result.delete_segments);
}

std::optional<MergeTask> TieredMergePolicy::pick_merge(const Manifest& manifest) const {
  const auto& deletes = manifest.active_delete_segments;
  if (!deletes.empty()) {
    const std::uint64_t last =
        std::ranges::max(deletes, {}, &DeleteSegmentRef::max_seq_no).max_seq_no;
    std::vector<SegmentRef> older;
    // Only these can have a document that a deletion hides: with the last deletion at 20, a
    // segment that ends at 15 is taken and one that ends at 25 isn't.
    std::ranges::copy_if(manifest.active_segments, std::back_inserter(older),
                         [&](const SegmentRef& segment) { return segment.max_seq_no <= last; });
    // Deletions of an overlay are never used up. One segment of each is what a merge
    // leaves there, and merging it again would go on for ever.
    const bool overlay = manifest.source && manifest.source->as<WorkspaceOverlay>();
    const bool merged = overlay && older.size() == 1 && deletes.size() == 1;
    if (!merged) {
      if (older.empty()) return std::nullopt;
      // All older segments go together with all deletions, so outside an overlay execute_merge()
      // finds none left that needs them and writes no delete segment.
      return MergeTask{ids_of(older), ids_of(deletes)};
    }
  }

  const std::size_t count = manifest.active_segments.size();
  if (count <= max_segments) return std::nullopt;
  // Merging n segments into one removes n - 1. With 15 segments and a limit of 12, four are
  // wanted, which leaves 12.
  const std::size_t wanted = std::max<std::size_t>(count - max_segments + 1, 2);
  std::vector<SegmentRef> taken;
  std::uint64_t total = 0;
  for (const SegmentRef& segment : oldest_first(manifest.active_segments)) {
    total += std::max(segment.size_bytes, floor_segment_bytes);
    // Stops at the first segment that doesn't fit instead of passing over it, so the ones taken
    // are neighbours in age. Small segments count with the floor, which by default lets at most 64
    // into one merge.
    if (!taken.empty() && total > max_merged_segment_bytes) break;
    taken.push_back(segment);
    if (taken.size() == wanted) break;
  }
  if (taken.size() < 2) return std::nullopt;
  return MergeTask{ids_of(taken), {}};
}

std::optional<MergeTask> BaseDeltaMergePolicy::pick_merge(const Manifest& manifest) const {
  const GitBase* const base = manifest.source ? manifest.source->as<GitBase>() : nullptr;
  if (!base) return std::nullopt;
  std::vector<SegmentRef> foundation, deltas;
  for (const SegmentRef& segment : manifest.active_segments) {
    const bool built = std::ranges::count(base->foundation_segment_ids, segment.id) > 0;
    (built ? foundation : deltas).push_back(segment);
  }
  const auto& deletes = manifest.active_delete_segments;
  const auto base_bytes = static_cast<double>(bytes_of(foundation));
  const auto delta_bytes = static_cast<double>(bytes_of(deltas) + bytes_of(deletes));
  // Without any bytes in the foundation there is nothing to compare with, and only the counts
  // decide. With 1000 bytes there and a ratio of 0.1, 150 bytes of deltas and deletions are over.
  const bool over = base_bytes > 0 && delta_bytes > base_bytes * max_bytes_ratio;

  // A single delete segment is left alone even when over the ratio, as merging it couldn't reduce
  // their number.
  if (deletes.size() > 1 && (over || deletes.size() > max_delete_segments)) {
    return MergeTask{{}, ids_of(deletes)};
  }
  if (deltas.size() > 1 && (over || deltas.size() > max_segments)) {
    // Six deltas with a limit of four give three to merge, which leaves four. If only the ratio is
    // exceeded, the two oldest go.
    const std::size_t wanted = deltas.size() > max_segments ? deltas.size() - max_segments + 1 : 2;
    deltas = oldest_first(std::move(deltas));
    // With a limit of 0, three deltas would give four wanted, so the number is cut to what there
    // is.
    deltas.resize(std::min(wanted, deltas.size()));
    return MergeTask{ids_of(deltas), {}};
  }
  return std::nullopt;
}

}  // namespace brask::search
