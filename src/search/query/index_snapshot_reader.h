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
  // The stores outlive the reader.
  IndexSnapshotReader(std::shared_ptr<const Snapshot> snapshot, SegmentStore& segments,
                      const DeleteStore& deletes, TokenizerOptions tokenizer,
                      OutsideTexts texts = {});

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
  struct Candidate;
  struct Collected;
  class Candidates;

  bool is_pending(const DocKeyView& key) const;
  Collected collect(const QueryPlan& plan, const QueryRequest& request, const PathSet& shadowed,
                    SearchProfile& profile) const;

  std::shared_ptr<const Snapshot> snapshot_;
  std::vector<LiveSegment> segments_;  // the newest first
  const DeleteStore* deletes_;
  TokenizerOptions tokenizer_;
  OutsideTexts texts_;
};

}  // namespace brask::search
