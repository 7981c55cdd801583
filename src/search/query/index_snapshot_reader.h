// IndexSnapshotReader: searches one state of an index, which stays as it is while others write.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/async/guarded.h"
#include "search/index/live_documents.h"
#include "search/index/snapshots.h"
#include "search/query/query_plan.h"
#include "search/query/query_request.h"
#include "search/query/search_profile.h"
#include "search/query/search_results.h"

namespace brask::search {

// Where the texts are that an index doesn't keep itself. Several threads ask at once.
struct OutsideTexts {
  std::optional<std::filesystem::path> repo_root;
  // The file at a path in the commit that was indexed.
  std::function<std::string(std::string_view path)> read_git_blob;
};

using PathSet = std::unordered_set<std::string_view>;

// For any number of threads. Everything throws AppError when the index is damaged.
class IndexSnapshotReader {
 public:
  // Documents whose path is in `shadowed` count as absent. Also throws what search_documents()
  // throws.
  SearchResults search(const QueryRequest& request, const PathSet& shadowed = {}) const;

  // Calls back with every document that a search may find, in no order.
  void each_document(const std::function<void(DocKeyView, const DocMetadata&)>& found) const;

  // What hides the documents of an older index below this one.
  struct Keys {
    std::set<DocKey> live;
    std::set<DocKey> deleted;
  };
  Keys visible_keys() const;

  const Manifest& manifest() const { return snapshot_->manifest; }

 private:
  friend class IndexReaderFactory;
  using Segments = std::vector<LiveSegment>;  // the newest first

  struct Candidate;
  struct Collected;
  class Candidates;

  IndexSnapshotReader(std::shared_ptr<const Snapshot> snapshot,
                      std::shared_ptr<const Segments> segments, const DeleteStore& deletes,
                      TokenizerOptions tokenizer, OutsideTexts texts);

  bool is_pending(const DocKeyView& key) const;
  Collected collect(const QueryPlan& plan, const QueryRequest& request, const PathSet& shadowed,
                    SearchProfile& profile) const;

  std::shared_ptr<const Snapshot> snapshot_;
  std::shared_ptr<const Segments> segments_;
  const DeleteStore* deletes_;
  TokenizerOptions tokenizer_;
  OutsideTexts texts_;
};

// Opens readers. For any number of threads; the stores and the snapshots outlive it and them.
class IndexReaderFactory {
 public:
  IndexReaderFactory(SegmentStore& segments, const DeleteStore& deletes,
                     SharedSnapshotState& snapshots, TokenizerOptions tokenizer,
                     OutsideTexts texts = {})
      : segments_(segments),
        deletes_(deletes),
        snapshots_(snapshots),
        tokenizer_(tokenizer),
        texts_(std::move(texts)) {}

  // All changes that were made visible, or those that are safe on the disk.
  IndexSnapshotReader open_snapshot() { return open(snapshots_.refreshed()); }
  IndexSnapshotReader open_committed() { return open(snapshots_.committed()); }
  IndexSnapshotReader open_with_manifest(Manifest manifest) {
    return open(snapshots_.hold({.manifest = std::move(manifest)}));
  }

 private:
  // What it took long to find out, for as long as somebody may ask for it again.
  struct Known {
    std::weak_ptr<const Snapshot> snapshot;
    std::shared_ptr<const IndexSnapshotReader::Segments> segments;
  };

  IndexSnapshotReader open(std::shared_ptr<const Snapshot> snapshot);

  SegmentStore& segments_;
  const DeleteStore& deletes_;
  SharedSnapshotState& snapshots_;
  const TokenizerOptions tokenizer_;
  const OutsideTexts texts_;
  Guarded<std::vector<Known>> known_;
};

}  // namespace brask::search
