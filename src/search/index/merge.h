// Merging: fewer and larger segments in place of many, without what was replaced or
// deleted.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "search/index/delete_store.h"
#include "search/index/manifest.h"
#include "search/index/segment_store.h"

namespace brask::search {

// What of a manifest is to be replaced.
struct MergeTask {
  std::vector<SegmentId> segment_ids;
  std::vector<DeleteSegmentId> delete_segment_ids;

  bool operator==(const MergeTask&) const = default;
};

// What stands in its place; none or one of each.
struct MergeResult {
  std::vector<SegmentRef> segments;
  std::vector<DeleteSegmentRef> delete_segments;
};

void replace_merged(Manifest& manifest, const MergeTask& task, const MergeResult& result);

// For an index that a writer changes all the time. Deletions go first.
struct TieredMergePolicy {
  std::size_t max_segments = 12;
  std::uint64_t floor_segment_bytes = 8 << 20;  // what the smallest count as
  std::uint64_t max_merged_segment_bytes = 512 << 20;

  std::optional<MergeTask> pick_merge(const Manifest& manifest) const;
};

// For the base of a workspace: the segments of the full build stay as they are.
struct BaseDeltaMergePolicy {
  std::size_t max_segments = 0;
  std::size_t max_delete_segments = 0;
  double max_bytes_ratio = 0;  // of what came since to the full build

  std::optional<MergeTask> pick_merge(const Manifest& manifest) const;
};

// Writes the new segments, which no manifest names yet. Ids that the manifest doesn't
// name are passed over. Two merges of one manifest must not run at a time. Throws AppError.
MergeResult execute_merge(const MergeTask& task, const Manifest& manifest, SegmentStore& segments,
                          DeleteStore& deletes);

}  // namespace brask::search
