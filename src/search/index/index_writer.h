// IndexWriter: the one way in which an index changes.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "search/index/delete_store.h"
#include "search/index/manifest_store.h"
#include "search/index/merge.h"
#include "search/index/segment_store.h"
#include "search/index/snapshots.h"

namespace brask::search {

struct FlushResult {
  std::vector<SegmentId> segment_ids;               // none or one
  std::vector<DeleteSegmentId> delete_segment_ids;  // none or one
  std::uint64_t max_seq_no = 0;
};

// Changes are kept in memory until a flush writes them into segments, and outlive the
// program once a commit has published a manifest that names those. For any number of
// tasks. What throws AppError has changed nothing that readers see.
class IndexWriter {
 public:
  // The stores and the snapshots outlive the writer, which publishes `current` first. No
  // manifest on the disk is newer than `last_generation`.
  IndexWriter(ManifestStore& manifests, SegmentStore& segments, DeleteStore& deletes,
              SharedSnapshotState& snapshots, Manifest current, std::uint64_t last_generation);

  // Both give the sequence number of the change. The newest change of a document counts.
  std::uint64_t add_document(IndexDocument document);
  std::uint64_t delete_document(DocKey key);

  // Goes into every state that is published from now on.
  void set_manifest_source(std::optional<ManifestSource> source);

  // Shows readers all changes up to now, and gives the number of the last.
  std::uint64_t refresh();
  // Writes the changes into segments, and shows readers as much as refresh() does.
  FlushResult flush();
  // Gives the number of the last change that is safe on the disk now.
  std::uint64_t commit();

  std::uint64_t last_seq_no() const { return state_.lock()->last_seq_no; }
  std::uint64_t committed_seq_no() const { return state_.lock()->committed.committed_seq_no; }

  // Puts the result of a merge in place if `base` is still current; false if it isn't.
  bool install_merge(const Manifest& base, const MergeTask& task, const MergeResult& result);

  // Runs `action` while nothing is being written that no snapshot names yet.
  auto while_nothing_is_written(const auto& action) {
    const auto held = publishing_.lock();
    return action();
  }

 private:
  struct Change {
    std::uint64_t seq_no = 0;
    std::optional<IndexDocument> document;  // nothing for a deletion
  };
  struct State {
    Manifest committed;
    std::vector<SegmentRef> flushed_segments;
    std::vector<DeleteSegmentRef> flushed_delete_segments;
    std::optional<ManifestSource> source;
    std::map<DocKey, Change> pending;  // the newest of each document since the last flush
    std::uint64_t generation = 0;
    std::uint64_t last_seq_no = 0;
  };

  std::uint64_t change(DocKey key, std::optional<IndexDocument> document);
  static Manifest next_manifest(const State& state, std::uint64_t generation);
  // Shows readers all changes up to now, and gives the number of the last.
  std::uint64_t show(std::uint64_t generation);
  FlushResult flush_changes();

  ManifestStore& manifests_;
  SegmentStore& segments_;
  DeleteStore& deletes_;
  SharedSnapshotState& snapshots_;
  FairMutex publishing_;  // held across everything that writes and publishes
  Guarded<State> state_;
};

}  // namespace brask::search
