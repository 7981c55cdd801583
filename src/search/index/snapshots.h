// What readers of an index see: states that are published whole and never change.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "base/async/guarded.h"
#include "search/index/index_document.h"
#include "search/index/manifest.h"

namespace brask::search {

// The segments of a manifest, and changes that are in no segment yet: these hide
// whatever the segments say of the same documents.
struct Snapshot {
  Manifest manifest;
  std::map<DocKey, IndexDocument> pending_documents;
  std::set<DocKey> pending_deletes;
};

// What must not be removed from the disk.
struct Pins {
  std::set<ManifestId> manifests;
  std::set<SegmentId> segments;
  std::set<DeleteSegmentId> delete_segments;
};

// As long as somebody holds a snapshot, its files stay. For any number of tasks.
class SharedSnapshotState {
 public:
  // The last state that is safe on the disk; and the newest that was made visible.
  std::shared_ptr<const Snapshot> committed() const { return state_.lock()->committed; }
  std::shared_ptr<const Snapshot> refreshed() const { return state_.lock()->refreshed; }

  void publish_committed(Snapshot snapshot) { publish(&State::committed, std::move(snapshot)); }
  void publish_refreshed(Snapshot snapshot) { publish(&State::refreshed, std::move(snapshot)); }

  Pins pins() const;

 private:
  struct State {
    std::shared_ptr<const Snapshot> committed = std::make_shared<Snapshot>();
    std::shared_ptr<const Snapshot> refreshed = committed;
    std::vector<std::weak_ptr<const Snapshot>> held;
  };

  void publish(std::shared_ptr<const Snapshot> State::*place, Snapshot snapshot);

  Guarded<State> state_;
};

}  // namespace brask::search
