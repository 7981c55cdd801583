/*
 * Builds what is to replace the segments and delete segments of a task, and leaves publishing to
 * the caller. Live documents are copied in the order of their keys, which gives them new numbers;
 * the posting lists are then translated through a table from old to new numbers. Deletions are
 * folded apart from that, and written again only while something may still need them.
 */
#include "search/index/merge.h"

#include <algorithm>
#include <map>
#include <string>

#include "base/text/fill_in.h"
#include "search/index/app_error.h"
#include "search/index/live_documents.h"

namespace brask::search {

namespace {

constexpr DocumentId kDropped = ~DocumentId(0);

// One segment being read. `new_ids` has an entry for each old document number, and `term` only
// moves forward through the terms.
struct Source {
  std::shared_ptr<const SegmentReader> reader;
  std::vector<DocumentId> new_ids;
  std::uint32_t term = 0;  // the next one

  DocumentId new_id(DocumentId document) const {
    // Reached when a posting list names a document that the segment doesn't have.
    if (document < new_ids.size()) return new_ids[document];
    throw bad_index("segment doc " + std::to_string(document) + " is out of bounds");
  }
  bool has_terms() const { return term < reader->postings.term_count(); }
  std::uint32_t order() const { return dictionary_order(reader->postings.term_at(term)); }
};

struct Place {
  DocKeyView key;
  std::size_t source;
  DocumentId document;
};

// The lists of all sources with the new numbers of the documents. Nothing is read of the
// texts.
void merge_postings(std::vector<Source>& sources, PostingWriter& postings) {
  std::vector<DocumentId> documents;
  for (;;) {
    // The lowest term at which any source stands comes next. With sources at 3 and 3, both add to
    // the list of term 3 and move on; if they then stand at 7 and 9, only the first takes part in
    // the next round. This needs the terms of each segment in dictionary order.
    std::optional<std::uint32_t> next;
    for (const Source& source : sources) {
      if (source.has_terms()) next = std::min(next.value_or(~0u), source.order());
    }
    if (!next) return;
    documents.clear();
    for (Source& source : sources) {
      if (!source.has_terms() || source.order() != *next) continue;
      for (const DocumentId document : source.reader->postings.list_at(source.term).documents()) {
        const DocumentId id = source.new_id(document);
        if (id != kDropped) documents.push_back(id);
      }
      ++source.term;
    }
    // A term whose documents were all dropped gets no list.
    if (documents.empty()) continue;
    // Sorting by key mixes the sources: documents that became 0 and 2 in one and 1 in the other
    // arrive here as 0, 2, 1.
    std::ranges::sort(documents);
    postings.add(term_in_order(*next), documents);
  }
}

std::optional<SegmentRef> merge_segments(const SegmentId& id, const std::vector<LiveSegment>& live,
                                         SegmentStore& segments) {
  std::vector<Source> sources;
  std::vector<Place> places;
  SegmentMeta meta{.segment_id = id, .min_seq_no = ~std::uint64_t(0), .created_by_merge = true};
  for (const LiveSegment& segment : live) {
    // Segments without any live document count for the range too, so the new one covers all that
    // it replaces.
    meta.min_seq_no = std::min(meta.min_seq_no, segment.ref.min_seq_no);
    meta.max_seq_no = std::max(meta.max_seq_no, segment.ref.max_seq_no);
    for (DocumentId document = 0; document < segment.live.size(); ++document) {
      if (!segment.live[document]) continue;
      places.push_back({segment.reader->documents.doc_key(document), sources.size(), document});
    }
    // Pushed after the loop above, which used the size of `sources` as the index this segment gets
    // here. All documents start as dropped, and only those that are copied get a number.
    sources.push_back({segment.reader, std::vector(segment.live.size(), kDropped)});
  }
  if (places.empty()) return std::nullopt;
  std::ranges::sort(places, {}, &Place::key);

  SegmentWriter writer = segments.create_segment(id);
  SegmentRef ref{.id = id, .min_seq_no = meta.min_seq_no, .max_seq_no = meta.max_seq_no};
  std::string unpacked;
  for (const auto& [key, from, document] : places) {
    Source& source = sources[from];
    // The count before the document is added is its new number, so this has to come before
    // add_document().
    source.new_ids[document] = writer.doc_count();
    const DocRecord record = source.reader->documents.record(document);
    const bool is_inline = record.kind == DocSourceKind::inline_source;
    const std::string_view text =
        is_inline ? source.reader->documents.source(document, unpacked) : "";
    writer.add_document(key, record.metadata, record.kind, text, {});
    // Only inline documents have their text copied; the others count with the size in their
    // metadata.
    ref.size_bytes += is_inline ? text.size() : record.metadata.size;
  }
  // Needs the complete tables of new numbers, so it can't start before every document is added.
  merge_postings(sources, writer.postings());
  ref.doc_count = writer.doc_count();
  writer.finish(std::move(meta));
  return ref;
}

}  // namespace

MergeResult execute_merge(const MergeTask& task, const Manifest& manifest, SegmentStore& segments,
                          DeleteStore& deletes) {
  const auto takes = [](const std::vector<std::string>& ids, const std::string& id) {
    return std::ranges::count(ids, id) > 0;
  };
  // The names depend on the manifest alone, so two merges of the same one would write to the same
  // names.
  const std::string suffix =
      "merge-" + manifest.manifest_id + "-" + padded(manifest.generation + 1, 16);
  MergeResult result;

  // All deletions count, not only those that go: the new segment is as new as its newest
  // part, so nothing older would hide a deleted document again.
  std::vector<LiveSegment> live = live_documents(manifest, segments, deletes);
  // Narrowed only now, so that copies replaced by a segment outside the task are dropped as well.
  std::erase_if(
      live, [&](const LiveSegment& segment) { return !takes(task.segment_ids, segment.ref.id); });
  if (!live.empty()) {
    if (auto merged = merge_segments("seg-" + suffix, live, segments)) {
      result.segments.push_back(*std::move(merged));
    }
  }

  // Leaves one record for each key, with its highest number, in the order of the keys.
  std::map<DocKey, std::uint64_t> deleted;
  std::uint64_t last = 0;
  for (const DeleteSegmentRef& ref : manifest.active_delete_segments) {
    if (!takes(task.delete_segment_ids, ref.id)) continue;
    last = std::max(last, ref.max_seq_no);
    for (const DeleteRecord& record : deletes.read_delete_segment(ref.id)) {
      std::uint64_t& seq_no = deleted[record.key];
      seq_no = std::max(seq_no, record.seq_no);
    }
  }
  // They have to stay while an older segment may have a deleted document, and in an
  // overlay, where they also hide the documents of its base.
  const bool overlay = manifest.source && manifest.source->as<WorkspaceOverlay>();
  // With deletions up to 20, a segment outside the task that ends at 15 keeps them, and one that
  // ends at 25 doesn't: live_documents() hides nothing in a segment that is newer than the
  // deletion.
  const bool needed = overlay || std::ranges::any_of(manifest.active_segments, [&](const auto& it) {
                        return it.max_seq_no <= last && !takes(task.segment_ids, it.id);
                      });
  if (needed && !deleted.empty()) {
    std::vector<DeleteRecord> records;
    for (const auto& [key, seq_no] : deleted) records.push_back({key, seq_no});
    result.delete_segments.push_back(deletes.write_delete_segment("del-" + suffix, records));
  }
  return result;
}

}  // namespace brask::search
