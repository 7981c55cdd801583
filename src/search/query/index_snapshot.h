// IndexSnapshot: one state of an index, which stays as it is while others write.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/async/guarded.h"
#include "search/index/segment_reader.h"
#include "search/index/terms.h"
#include "search/query/live_docs.h"
#include "search/query/query_plan.h"
#include "search/query/query_request.h"
#include "search/query/search_profile.h"
#include "search/query/search_results.h"

namespace brask::search {

// Where the texts are that an index doesn't keep itself.
struct OutsideTexts {
  std::optional<std::filesystem::path> repo_root;
  // The file at a path in the commit that was indexed.
  std::function<std::string(std::string_view path)> read_git_blob;
};

using PathSet = std::unordered_set<std::string_view>;

// For any number of threads.
class IndexSnapshot {
 public:
  struct Content {
    std::vector<std::shared_ptr<const SegmentReader>> segments;
    std::map<DocKey, std::uint64_t> deleted;  // with the number of the deletion
    std::map<DocKey, IndexDocument> added;    // in no segment yet
    std::set<DocKey> removed;                 // the same for deletions
  };

  IndexSnapshot(Content content, TokenizerOptions tokenizer, OutsideTexts texts = {});

  // Documents whose path is in `shadowed` count as absent. Throws what search_documents()
  // throws, and AppError for a damaged index.
  SearchResults search(const QueryRequest& request, const PathSet& shadowed = {}) const;

  // Calls back with every document that a search may find, in no order.
  void each_document(const std::function<void(DocKeyView, const DocMetadata&)>& found) const;

  // What hides the documents of an older index below this one.
  struct Keys {
    std::set<DocKey> live;
    std::set<DocKey> deleted;
  };
  Keys visible_keys() const;

 private:
  struct Candidate;
  struct Collected;
  class Candidates;

  Collected collect(const QueryPlan& plan, const QueryFilters& filters, const PathSet& shadowed,
                    SearchProfile& profile) const;
  const LiveDocs& live_docs() const;

  Content content_;
  TokenizerOptions tokenizer_;
  OutsideTexts texts_;
  mutable Guarded<std::unique_ptr<const LiveDocs>> live_docs_;  // when first needed
};

}  // namespace brask::search
