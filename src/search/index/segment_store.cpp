/*
 * Writes, opens and removes the segments of an index by their ids. write_segment() takes the
 * documents in groups: several threads make the terms of a group, then one loop adds its documents
 * in order, since their numbers come from that order. Opened readers stay in readers_, whose lock
 * is held for the map but not while a segment is opened or its directory removed.
 */
#include "search/index/segment_store.h"

#include <algorithm>
#include <atomic>
#include <span>

#include "base/async/parallel.h"
#include "search/index/app_error.h"
#include "search/index/artifacts.h"

namespace brask::search {

namespace {

// How many documents have their terms in memory at once.
constexpr std::size_t kTogether = 1024;
// Fewer aren't worth other threads.
constexpr std::size_t kWorthATask = 32;

std::vector<std::vector<Term>> terms_of(std::span<const IndexDocument> documents,
                                        TokenizerOptions tokenizer) {
  std::vector<std::vector<Term>> terms(documents.size());
  std::atomic<std::size_t> next = 0;
  // 100 documents ask for 3 and 31 for 0, so in_parallel() has to run the work once even for 0.
  in_parallel(std::min(documents.size() / kWorthATask, processor_count()), [&] {
    DocumentTerms collector(tokenizer);
    // Each index is handed out once, so no two threads write the same slot, and the result is in
    // the order of the documents whichever thread is faster.
    for (std::size_t at; (at = next++) < documents.size();) {
      terms[at] = collector.of(*documents[at].content);
    }
  });
  return terms;
}

}  // namespace

SegmentWriter SegmentStore::create_segment(const SegmentId& id) const {
  return SegmentWriter(artifact_path(segments_, id));
}

SegmentRef SegmentStore::write_segment(const SegmentId& id, std::uint64_t min_seq_no,
                                       std::uint64_t max_seq_no,
                                       const std::vector<IndexDocument>& documents) const {
  // The writer first removes whatever stood under this id.
  SegmentWriter writer = create_segment(id);
  SegmentRef ref{id, min_seq_no, max_seq_no, static_cast<std::uint32_t>(documents.size())};
  for (std::span<const IndexDocument> left = documents; !left.empty();) {
    // 2500 documents go as 1024, 1024 and 452.
    const auto some = left.first(std::min(kTogether, left.size()));
    const auto terms = terms_of(some, tokenizer_);
    for (std::size_t at = 0; at < some.size(); ++at) {
      const IndexDocument& document = some[at];
      writer.add_document(document.key, document.metadata, DocSourceKind::inline_source,
                          *document.content, terms[at]);
      // Counts the texts alone, not the keys, terms or headers in the files.
      ref.size_bytes += document.content->size();
    }
    left = left.subspan(some.size());
  }
  writer.finish({.segment_id = id, .min_seq_no = min_seq_no, .max_seq_no = max_seq_no});
  return ref;
}

std::shared_ptr<const SegmentReader> SegmentStore::open_segment(const SegmentRef& ref) {
  auto reader = reader_of(ref.id);
  const SegmentMeta& meta = reader->meta;
  // Compared on every call, also for a reader that was already open, because reader_of() goes by
  // the id alone.
  if (meta.min_seq_no != ref.min_seq_no || meta.max_seq_no != ref.max_seq_no ||
      meta.doc_count != ref.doc_count) {
    throw bad_index("segment " + ref.id + " is not what the manifest says");
  }
  return reader;
}

std::shared_ptr<const SegmentReader> SegmentStore::reader_of(const SegmentId& id) {
  {
    const auto readers = readers_.lock();
    if (const auto known = readers->find(id); known != readers->end()) return known->second;
  }
  auto reader =
      std::make_shared<const SegmentReader>(search::open_segment(artifact_path(segments_, id)));
  // Two tasks may both find nothing and open the same segment. Then emplace() keeps the first
  // reader, and both tasks get that one.
  return readers_.lock()->emplace(id, std::move(reader)).first->second;
}

void SegmentStore::refuse_old_terms(const std::vector<SegmentRef>& segments) const {
  for (const SegmentRef& segment : segments) {
    const auto directory = artifact_path(segments_, segment.id);
    if (!with_io_errors([&] { return has_sums(directory); })) {
      throw bad_index("segment " + segment.id + " is of an older version");
    }
  }
}

void SegmentStore::remove_segment(const SegmentId& id) {
  with_io_errors([&] { std::filesystem::remove_all(artifact_path(segments_, id)); });
  // If removing the directory throws, this isn't reached and the reader stays known.
  readers_.lock()->erase(id);
}

}  // namespace brask::search
