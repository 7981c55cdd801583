/*
 * Takes changes into a pending map, turns them into segments and publishes the manifests and
 * snapshots that show them. A change stays pending until a flush writes it to files, counts as
 * flushed until a commit names its segment in a manifest, and then belongs to the committed state.
 * publishing_ lets one refresh, flush, commit or merge installation run at a time and is locked
 * before state_. state_ isn't held while files are written, so changes can come in during a flush
 * or commit, and the later steps have to allow for them.
 */
#include "search/index/index_writer.h"

#include <algorithm>
#include <utility>

#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"

namespace brask::search {

namespace {

template <class Ref>
void append(std::vector<Ref>& to, const std::vector<Ref>& from) {
  to.insert(to.end(), from.begin(), from.end());
}

std::string id_of(const char* prefix, std::uint64_t generation, std::size_t ordinal) {
  return prefix + padded(generation, 16) + "-" + padded(ordinal, 16);
}

std::uint64_t now() { return static_cast<std::uint64_t>(unix_milliseconds()); }

}  // namespace

IndexWriter::IndexWriter(ManifestStore& manifests, SegmentStore& segments, DeleteStore& deletes,
                         SharedSnapshotState& snapshots, Manifest current,
                         std::uint64_t last_generation)
    : manifests_(manifests), segments_(segments), deletes_(deletes), snapshots_(snapshots) {
  const auto state = state_.lock();
  // With a current manifest 4 and a leftover 5, the next generation is 6.
  state->generation = std::max(current.generation, last_generation);
  state->last_seq_no = current.committed_seq_no;
  // A change that seems older than what is there would never be seen.
  for (const SegmentRef& segment : current.active_segments) {
    state->last_seq_no = std::max(state->last_seq_no, segment.max_seq_no);
  }
  for (const DeleteSegmentRef& segment : current.active_delete_segments) {
    state->last_seq_no = std::max(state->last_seq_no, segment.max_seq_no);
  }
  state->source = current.source;
  state->committed = current;
  snapshots.publish_committed({current, {}, {}});
  snapshots.publish_refreshed({std::move(current), {}, {}});
}

// The number is drawn and stored under one lock, and a later change of a key replaces the earlier:
// adding as 5 and deleting as 6 leaves only the deletion.
std::uint64_t IndexWriter::change(DocKey key, std::optional<IndexDocument> document) {
  const auto state = state_.lock();
  const std::uint64_t seq_no = ++state->last_seq_no;
  state->pending.insert_or_assign(std::move(key), Change{seq_no, std::move(document)});
  return seq_no;
}

std::uint64_t IndexWriter::add_document(IndexDocument document) {
  // Copied first, since the document with its own key is moved next.
  DocKey key = document.key;
  return change(std::move(key), std::move(document));
}

std::uint64_t IndexWriter::delete_document(DocKey key) { return change(std::move(key), {}); }

void IndexWriter::set_manifest_source(std::optional<ManifestSource> source) {
  state_.lock()->source = std::move(source);
}

// The committed state with everything that was flushed since.
Manifest IndexWriter::next_manifest(const State& state, std::uint64_t generation) {
  Manifest next = state.committed;
  next.manifest_id = manifest_id_of(generation);
  next.generation = generation;
  next.created_at_unix_ms = now();
  // Counts the pending changes too, which suits a refreshed snapshot; commit() lowers it where
  // they aren't in a segment.
  next.refreshed_seq_no = state.last_seq_no;
  next.writer_epoch = 0;
  next.schema_fingerprint = "segment-publish-v2";
  append(next.active_segments, state.flushed_segments);
  append(next.active_delete_segments, state.flushed_delete_segments);
  next.source = state.source;
  return next;
}

std::uint64_t IndexWriter::show(std::uint64_t generation) {
  Snapshot snapshot;
  {
    const auto state = state_.lock();
    // Manifest and pending changes are copied under the same lock, so that refreshed_seq_no covers
    // just the changes that are shown.
    snapshot.manifest = next_manifest(*state, generation);
    for (const auto& [key, change] : state->pending) {
      if (change.document) {
        snapshot.pending_documents.emplace(key, *change.document);
      } else {
        snapshot.pending_deletes.insert(key);
      }
    }
  }
  const std::uint64_t shown = snapshot.manifest.refreshed_seq_no;
  snapshots_.publish_refreshed(std::move(snapshot));
  return shown;
}

std::uint64_t IndexWriter::refresh() {
  const auto held = publishing_.lock();
  const std::uint64_t generation = ++state_.lock()->generation;
  return show(generation);
}

FlushResult IndexWriter::flush() {
  const auto held = publishing_.lock();
  return flush_changes();
}

// The caller holds publishing_; otherwise two flushes could write the same changes twice.
FlushResult IndexWriter::flush_changes() {
  std::vector<IndexDocument> documents;  // by key
  std::vector<DeleteRecord> records;
  FlushResult result;
  std::uint64_t first = ~std::uint64_t(0), last = 0;  // of the documents
  SegmentId segment_id;
  DeleteSegmentId delete_id;
  {
    const auto state = state_.lock();
    for (const auto& [key, change] : state->pending) {
      result.max_seq_no = std::max(result.max_seq_no, change.seq_no);
      if (change.document) {
        documents.push_back(*change.document);
        first = std::min(first, change.seq_no);
        last = std::max(last, change.seq_no);
      } else {
        records.push_back({key, change.seq_no});
      }
    }
    const Manifest& committed = state->committed;
    // A flush doesn't advance the generation, so the ordinal keeps the ids of successive flushes
    // apart: after 2 committed and 1 flushed segment it is 4.
    segment_id = id_of("seg-", state->generation + 1,
                       committed.active_segments.size() + state->flushed_segments.size() + 1);
    delete_id =
        id_of("del-", state->generation + 1,
              committed.active_delete_segments.size() + state->flushed_delete_segments.size() + 1);
  }
  if (documents.empty() && records.empty()) return {};

  std::vector<SegmentRef> segments;
  std::vector<DeleteSegmentRef> delete_segments;
  if (!documents.empty()) {
    segments.push_back(segments_.write_segment(segment_id, first, last, documents));
    result.segment_ids.push_back(segment_id);
  }
  if (!records.empty()) {
    std::ranges::sort(records, {}, &DeleteRecord::seq_no);
    delete_segments.push_back(deletes_.write_delete_segment(delete_id, records));
    result.delete_segment_ids.push_back(delete_id);
  }

  std::uint64_t generation = 0;
  {
    // A document copied as 7 and changed again as 9 stays pending when the flush reached only 8.
    // The new segments enter the lists under the same lock, so that no snapshot finds a change in
    // neither place.
    const auto state = state_.lock();
    // What changed while the files were written is still to be flushed.
    std::erase_if(state->pending,
                  [&](const auto& item) { return item.second.seq_no <= result.max_seq_no; });
    append(state->flushed_segments, segments);
    append(state->flushed_delete_segments, delete_segments);
    // Shown under the next number without taking it; the next refresh, commit or merge does.
    generation = state->generation + 1;
  }
  show(generation);
  return result;
}

std::uint64_t IndexWriter::commit() {
  const auto held = publishing_.lock();
  flush_changes();
  Manifest manifest;
  {
    const auto state = state_.lock();
    manifest = next_manifest(*state, ++state->generation);
    // Changes that came in the meantime aren't in any segment.
    for (const auto& [key, change] : state->pending) {
      // If the flush reached 10, and 11 and 12 came since for two documents, the manifest goes
      // back from 12 to 10.
      manifest.refreshed_seq_no = std::min(manifest.refreshed_seq_no, change.seq_no - 1);
    }
    manifest.committed_seq_no = manifest.refreshed_seq_no;
  }
  // Before the state is touched: when this throws, the flushed segments are still listed for the
  // next commit.
  manifests_.publish(manifest);

  {
    const auto state = state_.lock();
    state->committed = manifest;
    // The manifest has them now; next_manifest would add them a second time.
    state->flushed_segments.clear();
    state->flushed_delete_segments.clear();
  }
  show(manifest.generation);
  snapshots_.publish_committed({manifest, {}, {}});
  return manifest.committed_seq_no;
}

bool IndexWriter::install_merge(const Manifest& base, const MergeTask& task,
                                const MergeResult& result) {
  const auto held = publishing_.lock();
  Manifest manifest = base;
  manifest.generation = ++state_.lock()->generation;
  manifest.manifest_id = manifest_id_of(manifest.generation);
  manifest.created_at_unix_ms = now();
  // A merge commits nothing new. Segments flushed but not committed stay in the state's lists, and
  // show() adds them again.
  manifest.refreshed_seq_no = base.committed_seq_no;
  replace_merged(manifest, task, result);
  // When base is no longer current, only a generation number is used up.
  if (!manifests_.publish_if_current(base.manifest_id, manifest)) return false;

  {
    const auto state = state_.lock();
    state->committed = manifest;
    state->last_seq_no = std::max(state->last_seq_no, manifest.committed_seq_no);
  }
  show(manifest.generation);
  snapshots_.publish_committed({std::move(manifest), {}, {}});
  return true;
}

}  // namespace brask::search
