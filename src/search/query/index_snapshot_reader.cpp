/*
 * Answers searches from one fixed state of an index: its segments plus the changes that are still
 * pending in the snapshot. A request becomes a plan of terms, and the posting lists of each
 * segment give the documents that may match. Those that are dead, pending, shadowed or filtered
 * out are dropped, then pending documents are added from memory. What is left goes to
 * search_documents(), which reads the texts one by one through a DocumentList. The order in which
 * documents are handed over matters, because a result limit cuts off whatever comes later.
 */
#include "search/query/index_snapshot_reader.h"

#include <algorithm>
#include <numeric>
#include <span>

#include "search/index/app_error.h"
#include "search/query/document_search.h"

namespace brask::search {

namespace {

// How the results come out.
enum class Order {
  found,      // one segment, whose order it is
  by_path,    // several: the newest segment is searched first
  documents,  // by key, from the start
};

// Both lists ascend by id, and `likely` is a subsequence of `all`. collect() walks the two
// together and depends on that.
struct SegmentCandidates {
  std::vector<DocumentId> all;
  std::vector<DocumentId> likely;  // those among them whose text has to be looked into
};

// Both lists have to be sorted, as set_union() needs it. A document found by two branches stays in
// once: {1, 4} and {4, 7} give {1, 4, 7}.
void unite(std::vector<DocumentId>& all, std::vector<DocumentId> more) {
  if (!all.empty()) {
    const std::vector<DocumentId> before = std::move(all);
    all.clear();
    std::ranges::set_union(before, more, std::back_inserter(all));
  } else {
    all = std::move(more);
  }
}

// Narrows `documents` to those that hold the further terms too, as far as this is cheaper than
// reading their texts. A term left unchecked only leaves more texts to read, so no match is lost.
std::vector<DocumentId> likely_among(std::vector<DocumentId> documents, std::span<const Term> terms,
                                     const PostingLists& postings) {
  // To read the text of a document takes as long as that many entries of a list.
  constexpr std::size_t kTextCost = 500;
  std::vector<PostingList> lists;
  for (const Term term : terms) {
    if (documents.empty()) return documents;
    const auto list = postings.get(term);
    // A term without a list occurs nowhere in the segment, so no document can have all the terms.
    if (!list) return {};
    lists.push_back(*list);
  }
  // The shortest lists come first, as they cost least and leave fewer documents for the longer
  // ones.
  std::ranges::sort(lists, {}, &PostingList::count);
  for (const PostingList& list : lists) {
    // With 3 documents left, a list of 1500 entries is still used and one of 1501 ends the loop.
    // The lists after it are at least as long, and `documents` doesn't grow, so none of them would
    // pay either.
    if (list.count > documents.size() * kTextCost) break;
    list.keep_common(documents);
  }
  return documents;
}

// Gives the documents of one segment that fit at least one branch of the plan, whether they are
// live or not; collect() checks that later.
SegmentCandidates candidates_of(const SegmentReader& segment, const QueryPlan& plan) {
  SegmentCandidates found;
  // A branch without terms says nothing that the lists could check, so it lets in the whole
  // segment, whatever the other branches ask for.
  const bool each = plan.branches.empty() || std::ranges::any_of(plan.branches, [](const auto& it) {
                      return it.terms.empty();
                    });
  if (each) {
    found.all.resize(segment.documents.count());
    std::iota(found.all.begin(), found.all.end(), 0);
    found.likely = found.all;
    return found;
  }
  for (const QueryPlan::Branch& branch : plan.branches) {
    std::vector<DocumentId> documents = segment.postings.with_all(branch.terms);
    // This works on a copy, since the unreduced list is still needed for `all` on the next line.
    unite(found.likely, likely_among(documents, branch.more_terms, segment.postings));
    unite(found.all, std::move(documents));
  }
  return found;
}

}  // namespace

// One document to look into, from a segment or from the pending ones. It owns nothing: the
// pointers lead to what the reader holds.
struct IndexSnapshotReader::Candidate {
  const SegmentReader* segment;  // null for one that is in none
  DocumentId document;
  const IndexDocument* added;

  DocKeyView key() const {
    return segment ? segment->documents.doc_key(document) : DocKeyView(added->key);
  }
};

// `count` and `bytes` may exceed what `candidates` holds, because documents ruled out by the
// further terms are still counted.
struct IndexSnapshotReader::Collected {
  std::vector<Candidate> candidates;   // whose text has to be looked into
  std::uint64_t count = 0, bytes = 0;  // with those that the plan alone would leave
};

// Shows the candidates to search_documents() by position. It refers to the reader and lives only
// during one search().
class IndexSnapshotReader::Candidates : public DocumentList {
 public:
  Candidates(const IndexSnapshotReader& reader, std::vector<Candidate> candidates,
             bool prefer_worktree)
      : reader_(reader), candidates_(std::move(candidates)), prefer_worktree_(prefer_worktree) {}

  std::size_t size() const override { return candidates_.size(); }
  std::string path(std::size_t at) const override {
    return std::string(candidates_[at].key().logical_path);
  }
  std::uint64_t bytes(std::size_t at) const override {
    const Candidate& it = candidates_[at];
    return (it.segment ? it.segment->documents.record(it.document).metadata : it.added->metadata)
        .size;
  }

  // Pending documents come from memory, others by their kind and the request's preference for the
  // working tree. The result may be a view into `holder`, so `holder` must stay alive and
  // unchanged while the text is in use.
  Text text(std::size_t at, std::string& holder) const override {
    const Candidate& it = candidates_[at];
    if (!it.segment) return std::string_view(*it.added->content);
    const DocSourceKind kind = it.segment->documents.record(it.document).kind;
    const OutsideTexts& texts = reader_.texts_;
    // A file of the commit need not be in the working tree, as when only some folders are.
    const bool is_in_worktree = prefer_worktree_ && texts.repo_root;
    // Inline text is kept in the segment, so without a repo root it can be used even if the
    // working tree is preferred.
    if (kind == DocSourceKind::inline_source && !is_in_worktree) {
      return it.segment->documents.source(it.document, holder);
    }
    const std::string_view path = it.key().logical_path;
    if (kind == DocSourceKind::git_blob && !prefer_worktree_) {
      if (!texts.read_git_blob) {
        throw bad_index("segment " + it.segment->meta.segment_id + " cannot read " +
                        std::string(path) + " from git blob storage");
      }
      holder = texts.read_git_blob(path);
      return std::string_view(holder);
    }
    // Working tree documents get here in any case, the other kinds only when the working tree is
    // preferred. Without a root there is nowhere to read from, and an error is thrown instead of
    // passing over the document.
    if (!texts.repo_root) {
      throw bad_index("segment " + it.segment->meta.segment_id + " cannot resolve " +
                      std::string(path) + " without repo root");
    }
    return TextFile(*texts.repo_root / path);
  }

 private:
  const IndexSnapshotReader& reader_;
  const std::vector<Candidate> candidates_;
  const bool prefer_worktree_;
};

// `segments_` is made from `snapshot_`, not from the parameter, which has been moved from by then.
// That needs `snapshot_` to be declared before `segments_` in the class.
IndexSnapshotReader::IndexSnapshotReader(std::shared_ptr<const Snapshot> snapshot,
                                         SegmentStore& segments, const DeleteStore& deletes,
                                         TokenizerOptions tokenizer, OutsideTexts texts)
    : snapshot_(std::move(snapshot)),
      segments_(live_documents(snapshot_->manifest, segments, deletes)),
      deletes_(&deletes),
      tokenizer_(tokenizer),
      texts_(std::move(texts)) {}

// Tells whether a pending change overrides what the segments have under this key, be it a new text
// or a deletion.
bool IndexSnapshotReader::is_pending(const DocKeyView& key) const {
  const auto& [manifest, documents, deletes] = *snapshot_;
  // Spares making an owning DocKey for each document when nothing is pending.
  if (documents.empty() && deletes.empty()) return false;
  const DocKey wanted(key);
  return documents.contains(wanted) || deletes.contains(wanted);
}

// Picks the documents to look into, segment by segment and then the pending ones, and counts all
// that passed the filters.
IndexSnapshotReader::Collected IndexSnapshotReader::collect(const QueryPlan& plan,
                                                            const QueryRequest& request,
                                                            const PathSet& shadowed,
                                                            SearchProfile& profile) const {
  // When nothing can be filtered out, the loop needn't fetch the key of each document.
  const bool all_pass = !request.path_filter && shadowed.empty() &&
                        snapshot_->pending_documents.empty() && snapshot_->pending_deletes.empty();
  const auto passes = [&](std::string_view path) {
    return !shadowed.contains(path) && (!request.path_filter || request.path_filter(path));
  };
  Collected collected;
  for (const auto& [ref, reader, live] : segments_) {
    const SegmentReader& segment = *reader;
    const SegmentCandidates found = candidates_of(segment, plan);
    profile.end_phase(SearchProfile::Phase::collect);
    auto likely = found.likely.begin();
    for (const DocumentId document : found.all) {
      const bool is_likely = likely != found.likely.end() && *likely == document;
      // This has to come before any `continue`. With `all` {2, 5, 9} and `likely` {5, 9}, a dead 5
      // must still move the iterator on, or 9 would no longer be recognized as likely.
      likely += is_likely;
      if (!live[document]) continue;
      if (!all_pass) {
        const DocKeyView key = segment.documents.doc_key(document);
        if (is_pending(key) || !passes(key.logical_path)) continue;
      }
      const DocRecord record = segment.documents.record(document);
      profile.add_candidate(record.kind, record.metadata.size);
      ++collected.count;
      collected.bytes += record.metadata.size;
      if (is_likely) collected.candidates.push_back({&segment, document, nullptr});
    }
    profile.end_phase(SearchProfile::Phase::filter);
  }
  // Pending documents are in no posting list, so the plan is tried on their text itself. The
  // profile isn't told of them, as search() doesn't report it when something is pending.
  for (const auto& [key, document] : snapshot_->pending_documents) {
    if (!passes(key.logical_path) || !plan.may_match(*document.content)) continue;
    ++collected.count;
    collected.bytes += document.metadata.size;
    collected.candidates.push_back({nullptr, 0, &document});
  }
  return collected;
}

// Settles the order first, since even the kind of error for a bad pattern depends on it, then
// plans, collects, reads the texts and puts the results in order.
SearchResults IndexSnapshotReader::search(const QueryRequest& request,
                                          const PathSet& shadowed) const {
  SearchProfile profile;
  const std::size_t segments = segments_.size();
  const bool unchanged = snapshot_->pending_documents.empty() && snapshot_->pending_deletes.empty();
  const bool one = segments == 1 && manifest().active_delete_segments.empty();
  // Without pending changes, a single segment with no delete segments keeps its own order, and two
  // or more are sorted by path afterwards. One segment with delete segments, or no segment at all,
  // goes by key.
  const Order order = !unchanged      ? Order::documents
                      : one           ? Order::found
                      : segments >= 2 ? Order::by_path
                                      : Order::documents;
  QueryPlan plan;
  try {
    plan = QueryPlan::build(tree_of(request), tokenizer_);
  } catch (const BadPattern& error) {
    throw AppError(
        order == Order::documents ? AppError::Kind::regex : AppError::Kind::invalid_pattern,
        error.what());
  }

  Collected collected = collect(plan, request, shadowed, profile);
  // Sorted before the search, so that a limit keeps the first documents by key.
  if (order == Order::documents) std::ranges::sort(collected.candidates, {}, &Candidate::key);
  const Candidates documents(*this, std::move(collected.candidates),
                             request.prefer_worktree_for_git_head_blob);
  SearchResults results = search_documents(request, documents);
  results.candidate_docs = collected.count;
  if (order == Order::by_path || request.search_mode != SearchMode::line_matches) {
    results.bytes_searched = collected.bytes;
  }
  // Sorted only after the search: a limit has by then favoured the newest segments, and this
  // changes just how the results are listed.
  if (order == Order::by_path) {
    std::ranges::sort(results.matched_paths);
    std::ranges::sort(results.line_match_files, {}, &LineMatchFile::path);
    std::ranges::sort(results.file_counts, {}, &FileCount::path);
    std::ranges::sort(results.file_match_counts, {}, &FileMatchCount::path);
  }
  profile.end_phase(SearchProfile::Phase::verify);
  if (order != Order::documents) {
    profile.tell(one ? "single_segment_clean" : "multi_segment_clean", segments, request, results);
  }
  return results;
}

// Applies the same rules as collect() but no filters. A key with a pending change is skipped in
// the segments, so a replaced document is told with its new metadata.
void IndexSnapshotReader::each_document(
    const std::function<void(DocKeyView, const DocMetadata&)>& found) const {
  for (const auto& [ref, segment, live] : segments_) {
    for (DocumentId document = 0; document < segment->documents.count(); ++document) {
      if (!live[document]) continue;
      const DocKeyView key = segment->documents.doc_key(document);
      if (!is_pending(key)) found(key, segment->documents.record(document).metadata);
    }
  }
  for (const auto& [key, document] : snapshot_->pending_documents) found(key, document.metadata);
}

// `live` has to be complete before the delete segments are read, because a key that was deleted
// and then added again is live and must not be listed as deleted.
IndexSnapshotReader::Keys IndexSnapshotReader::visible_keys() const {
  Keys keys{.deleted = snapshot_->pending_deletes};
  each_document([&](DocKeyView key, const DocMetadata&) { keys.live.insert(DocKey(key)); });
  for (const DeleteSegmentRef& segment : manifest().active_delete_segments) {
    for (DeleteRecord& record : deletes_->read_delete_segment(segment.id)) {
      if (!keys.live.contains(record.key)) keys.deleted.insert(std::move(record.key));
    }
  }
  return keys;
}

}  // namespace brask::search
