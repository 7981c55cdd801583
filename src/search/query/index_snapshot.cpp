/*
 * Answers queries from index segments together with documents that were added and keys that were
 * removed on top of them. search() turns the query into a plan, and collect() uses it to pick the
 * documents that are live, pass the filters and may match. Candidates hands their texts to
 * search_documents(), after which search() puts the results in order and corrects the counts.
 * live_docs() works out on first use which documents of the segments still count; each_document()
 * and visible_keys() rely on it as well.
 */
#include "search/query/index_snapshot.h"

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

HiddenKeys hidden_keys(const IndexSnapshot::Content& content) {
  HiddenKeys hidden;
  for (const auto& [key, number] : content.deleted) hidden.emplace(key, number);
  // Written after `deleted` so that it wins: a key deleted with number 7 and also added ends up
  // with UINT64_MAX, the highest there is. The added document is given from content.added itself,
  // so its copies in the segments must not show as well.
  for (const auto& [key, document] : content.added) hidden[key] = UINT64_MAX;
  for (const DocKey& key : content.removed) hidden[key] = UINT64_MAX;
  return hidden;
}

// Takes whole path components: "src/a" covers "src/a" and "src/a/x.cpp" but not "src/ab.cpp". The
// prefix has to come without a closing slash, as "src/" would not cover "src/a.cpp".
bool lies_in(std::string_view path, std::string_view prefix) {
  return path.starts_with(prefix) && (path.size() == prefix.size() || path[prefix.size()] == '/');
}

// Every filter that is set has to agree, while one match among the prefixes or among the
// extensions is enough. path_filter, a call to outside code, is asked last.
bool passes(const DocKeyView& key, const QueryFilters& filters, const PathSet& shadowed) {
  const std::string_view path = key.logical_path;
  if (filters.repo_id && key.repo_id != *filters.repo_id) return false;
  if (!filters.path_prefixes.empty() &&
      std::ranges::none_of(filters.path_prefixes,
                           [&](const auto& prefix) { return lies_in(path, prefix); })) {
    return false;
  }
  if (!filters.extensions.empty()) {
    const auto extension = language_from_logical_path(path);
    // A path with no known extension fails whatever the list holds.
    if (!extension || !std::ranges::count(filters.extensions, *extension)) return false;
  }
  return !shadowed.contains(path) && (!filters.path_filter || filters.path_filter(path));
}

struct SegmentCandidates {
  std::vector<DocumentId> all;
  // Must be in the same order as `all`, since collect() walks both side by side.
  std::vector<DocumentId> likely;  // those among them whose text has to be looked into
};

void unite(std::vector<DocumentId>& all, std::vector<DocumentId> more) {
  if (!all.empty()) {
    // set_union() needs two sorted inputs and must not write into either, so the old list moves
    // out first. {1, 4} and {2, 4} give {1, 2, 4}: sorted again, and 4 just once.
    const std::vector<DocumentId> before = std::move(all);
    all.clear();
    std::ranges::set_union(before, more, std::back_inserter(all));
  } else {
    all = std::move(more);
  }
}

std::vector<DocumentId> likely_among(std::vector<DocumentId> documents, std::span<const Term> terms,
                                     const PostingLists& postings) {
  // To read the text of a document takes as long as that many entries of a list.
  constexpr std::size_t kTextCost = 500;
  std::vector<PostingList> lists;
  for (const Term term : terms) {
    if (documents.empty()) return documents;
    const auto list = postings.get(term);
    // A term without a list is in no document of the segment, so none can have all the terms.
    if (!list) return {};
    lists.push_back(*list);
  }
  // Shortest first, so that `documents` shrinks before the long lists come up.
  std::ranges::sort(lists, {}, &PostingList::count);
  for (const PostingList& list : lists) {
    // With 3 documents left, a list of more than 1500 entries costs more than looking into the 3
    // texts. The lists after it are no shorter, so this ends the loop. Stopping early loses no
    // match; it just leaves more texts to search.
    if (list.count > documents.size() * kTextCost) break;
    list.keep_common(documents);
  }
  return documents;
}

SegmentCandidates candidates_of(const SegmentReader& segment, const QueryPlan& plan) {
  SegmentCandidates found;
  // A plan without branches, or with a branch that asks for no terms, rules nothing out, so the
  // whole segment is taken.
  const bool each = plan.branches.empty() || std::ranges::any_of(plan.branches, [](const auto& it) {
                      return it.terms.empty();
                    });
  if (each) {
    found.all.resize(segment.doc_count());
    std::iota(found.all.begin(), found.all.end(), 0);
    found.likely = found.all;
    return found;
  }
  for (const QueryPlan::Branch& branch : plan.branches) {
    std::vector<DocumentId> documents = segment.postings().with_all(branch.terms);
    // Has to come before the next line, which moves `documents` away; this call works on a copy.
    // Branches are alternatives, so a document of one of them is enough.
    unite(found.likely, likely_among(documents, branch.more_terms, segment.postings()));
    unite(found.all, std::move(documents));
  }
  return found;
}

}  // namespace

// Either `segment` is set and `document` is a number within it, or `segment` is null and `added`
// points into the snapshot's own content. The snapshot has to outlive it.
struct IndexSnapshot::Candidate {
  const SegmentReader* segment;  // null for one that is in none
  DocumentId document;
  const IndexDocument* added;

  DocKeyView key() const { return segment ? segment->doc_key(document) : DocKeyView(added->key); }
};

struct IndexSnapshot::Collected {
  std::vector<Candidate> candidates;   // whose text has to be looked into
  std::uint64_t count = 0, bytes = 0;  // with those that the plan alone would leave
};

class IndexSnapshot::Candidates : public DocumentList {
 public:
  Candidates(const IndexSnapshot& snapshot, std::vector<Candidate> candidates, bool prefer_worktree)
      : snapshot_(snapshot),
        candidates_(std::move(candidates)),
        prefer_worktree_(prefer_worktree) {}

  std::size_t size() const override { return candidates_.size(); }
  std::string path(std::size_t at) const override {
    return std::string(candidates_[at].key().logical_path);
  }
  std::uint64_t bytes(std::size_t at) const override {
    const Candidate& it = candidates_[at];
    return (it.segment ? it.segment->record(it.document).metadata : it.added->metadata).size;
  }

  std::string_view text(std::size_t at, std::string& holder) const override {
    const Candidate& it = candidates_[at];
    if (!it.segment) return *it.added->content;
    const DocSourceKind kind = it.segment->record(it.document).kind;
    if (kind == DocSourceKind::inline_source) return it.segment->source(it.document, holder);
    const OutsideTexts& texts = snapshot_.texts_;
    const std::string_view path = it.key().logical_path;
    // With prefer_worktree_ set, a git blob is read from the file below repo_root instead, like
    // the kinds that are neither inline nor a git blob. If the source needed here wasn't provided,
    // the whole query fails rather than skip the document.
    if (kind == DocSourceKind::git_blob && !prefer_worktree_) {
      if (!texts.read_git_blob) {
        throw bad_index("segment " + it.segment->meta().segment_id + " cannot read " +
                        std::string(path) + " from git blob storage");
      }
      return holder = texts.read_git_blob(path);
    }
    if (!texts.repo_root) {
      throw bad_index("segment " + it.segment->meta().segment_id + " cannot resolve " +
                      std::string(path) + " without repo root");
    }
    return holder = text_of_file(*texts.repo_root / path);
  }

 private:
  const IndexSnapshot& snapshot_;
  const std::vector<Candidate> candidates_;
  const bool prefer_worktree_;
};

IndexSnapshot::IndexSnapshot(Content content, TokenizerOptions tokenizer, OutsideTexts texts)
    : content_(std::move(content)), tokenizer_(tokenizer), texts_(std::move(texts)) {
  // Newest first: (9, 1) comes before (7, 5), and with equal max_seq_no the higher min_seq_no
  // wins. live_docs() knows segments by their position, so this order must be settled before it is
  // first called.
  std::ranges::stable_sort(content_.segments, std::greater(), [](const auto& segment) {
    return std::pair(segment->meta().max_seq_no, segment->meta().min_seq_no);
  });
}

const LiveDocs& IndexSnapshot::live_docs() const {
  // The lock is let go after this look, so other threads aren't held up while the set is built.
  if (const auto known = live_docs_.lock(); *known) return **known;
  // Two threads may both do this. The first one wins.
  auto live = std::make_unique<const LiveDocs>(content_.segments, hidden_keys(content_));
  const auto known = live_docs_.lock();
  if (!*known) *known = std::move(live);
  // The reference outlives the lock, which works because a set that is in place isn't replaced
  // here.
  return **known;
}

IndexSnapshot::Collected IndexSnapshot::collect(const QueryPlan& plan, const QueryFilters& filters,
                                                const PathSet& shadowed,
                                                SearchProfile& profile) const {
  // Spares reading the key of each document when there is nothing to check it against.
  const bool all_pass = !filters.repo_id && filters.path_prefixes.empty() &&
                        filters.extensions.empty() && !filters.path_filter && shadowed.empty();
  Collected collected;
  const LiveDocs& live = live_docs();
  for (std::size_t number = 0; number < content_.segments.size(); ++number) {
    const SegmentReader& segment = *content_.segments[number];
    const SegmentCandidates found = candidates_of(segment, plan);
    profile.end_phase(SearchProfile::Phase::collect);
    auto likely = found.likely.begin();
    for (const DocumentId document : found.all) {
      const bool is_likely = likely != found.likely.end() && *likely == document;
      // Must happen before the `continue` below. With `all` {2, 5, 9} and `likely` {5, 9}, a
      // hidden 5 would otherwise hold the cursor back, and 9 would not be seen as likely.
      likely += is_likely;
      if (!live.is_live(number, document) ||
          !(all_pass || passes(segment.doc_key(document), filters, shadowed))) {
        continue;
      }
      const DocRecord record = segment.record(document);
      profile.add_candidate(record.kind, record.metadata.size);
      // Counts what passes even if it isn't likely; only the likely ones are searched.
      ++collected.count;
      collected.bytes += record.metadata.size;
      if (is_likely) collected.candidates.push_back({&segment, document, nullptr});
    }
    profile.end_phase(SearchProfile::Phase::filter);
  }
  for (const auto& [key, document] : content_.added) {
    // Added documents are in no posting list, so the plan is tried on their text itself.
    if (!passes(key, filters, shadowed) || !plan.may_match(*document.content)) continue;
    ++collected.count;
    collected.bytes += document.metadata.size;
    collected.candidates.push_back({nullptr, 0, &document});
  }
  return collected;
}

SearchResults IndexSnapshot::search(const QueryRequest& request, const PathSet& shadowed) const {
  SearchProfile profile;
  const std::size_t segments = content_.segments.size();
  const bool unchanged = content_.added.empty() && content_.removed.empty();
  const bool one = segments == 1 && content_.deleted.empty();
  // One segment without deletions gives `found`, two or more give `by_path`. Added or removed
  // keys, an extension filter, no segments, or a single segment with deletions lead to
  // `documents`. It is settled before the plan is built because the kind of a pattern error
  // depends on it.
  const Order order = !unchanged || !request.filters.extensions.empty() ? Order::documents
                      : one                                             ? Order::found
                      : segments >= 2                                   ? Order::by_path
                                                                        : Order::documents;
  QueryPlan plan;
  try {
    plan = QueryPlan::build(tree_of(request), tokenizer_);
  } catch (const BadPattern& error) {
    throw AppError(
        order == Order::documents ? AppError::Kind::regex : AppError::Kind::invalid_pattern,
        error.what());
  }

  Collected collected = collect(plan, request.filters, shadowed, profile);
  // Has to come before the search, since the limit keeps the first results in the order of this
  // list.
  if (order == Order::documents) std::ranges::sort(collected.candidates, {}, &Candidate::key);
  const Candidates documents(*this, std::move(collected.candidates),
                             request.prefer_worktree_for_git_head_blob);
  SearchResults results = search_documents(request, documents);
  // Replaces the number of texts offered to the search with the larger one that includes the
  // unlikely documents.
  results.candidate_docs = collected.count;
  // The bytes really read are told only for line_matches outside `by_path`; otherwise it is the
  // summed size of the counted documents.
  if (order == Order::by_path || request.search_mode != SearchMode::line_matches) {
    results.bytes_searched = collected.bytes;
  }
  // The limit was applied in the order of the segments, so this sorts what was kept. A search mode
  // fills one of the four lists, and the others are empty.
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

// Goes through the segments from the newest and then the added documents, so the keys don't come
// sorted.
void IndexSnapshot::each_document(
    const std::function<void(DocKeyView, const DocMetadata&)>& found) const {
  const LiveDocs& live = live_docs();
  for (std::size_t number = 0; number < content_.segments.size(); ++number) {
    const SegmentReader& segment = *content_.segments[number];
    for (DocumentId document = 0; document < segment.doc_count(); ++document) {
      if (live.is_live(number, document)) {
        found(segment.doc_key(document), segment.record(document).metadata);
      }
    }
  }
  for (const auto& [key, document] : content_.added) found(key, document.metadata);
}

IndexSnapshot::Keys IndexSnapshot::visible_keys() const {
  Keys keys{.deleted = content_.removed};
  each_document([&](DocKeyView key, const DocMetadata&) { keys.live.insert(DocKey(key)); });
  for (const auto& [key, number] : content_.deleted) {
    // A key can be deleted in one state and written again later, and then it is live. That is why
    // keys.live has to be complete before this loop.
    if (!keys.live.contains(key)) keys.deleted.insert(key);
  }
  return keys;
}

}  // namespace brask::search
