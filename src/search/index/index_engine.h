// IndexEngine: one index on the disk, open for reading and writing.
#pragma once

#include <cstddef>
#include <filesystem>

#include "base/async/fair_mutex.h"
#include "search/index/delete_store.h"
#include "search/index/index_writer.h"
#include "search/index/manifest_store.h"
#include "search/index/merge.h"
#include "search/index/segment_store.h"
#include "search/index/snapshots.h"

namespace brask::search {

struct EngineConfig {
  std::filesystem::path index_dir;
  TokenizerOptions tokenizer;
  TieredMergePolicy merge;
};

// For any number of tasks of one process; others must not write to the index meanwhile.
// Everything throws AppError.
class IndexEngine {
 public:
  // A directory that is missing or empty becomes an empty index. Otherwise every segment and
  // every deletion has to be there, and whole.
  explicit IndexEngine(const EngineConfig& config);

  IndexWriter& writer() { return writer_; }
  SharedSnapshotState& snapshots() { return snapshots_; }
  SegmentStore& segments() { return segments_; }
  const DeleteStore& deletes() const { return deletes_; }

  // Merges everything when there are more segments than that, or deletions; then vacuums.
  void force_merge(std::size_t max_segments);
  // Merges what the policy picks; false when it picks nothing.
  bool maybe_merge();
  // Removes what no snapshot needs, and gives how much that was.
  std::size_t vacuum();

 private:
  void merge(const Manifest& base, const MergeTask& task);

  const EngineConfig config_;
  ManifestStore manifests_;
  SegmentStore segments_;
  DeleteStore deletes_;
  SharedSnapshotState snapshots_;
  IndexWriter writer_;
  FairMutex maintenance_;  // a vacuum would remove what a merge is writing
};

}  // namespace brask::search
