/*
 * Works out which copy of each document readers may see, by walking the segments from newest to
 * oldest with one map of what hides a key. The deletions fill the map first; each visible copy
 * then enters its own key, so every older copy met later is hidden. The result depends on that
 * walking order, and the segments come back in it.
 */
#include "search/index/live_documents.h"

#include <algorithm>
#include <functional>
#include <unordered_map>
#include <utility>

namespace brask::search {

namespace {

struct KeyHash {
  std::size_t operator()(const DocKeyView& key) const {
    const std::hash<std::string_view> hash;
    return hash(key.logical_path) * 31 + hash(key.repo_id);
  }
};

}  // namespace

std::vector<LiveSegment> live_documents(const Manifest& manifest, SegmentStore& segments,
                                        const DeleteStore& deletes) {
  std::vector<LiveSegment> found;
  for (const SegmentRef& ref : manifest.active_segments) {
    auto reader = segments.open_segment(ref);
    std::vector<bool> live(reader->documents.count(), true);
    found.push_back({ref, std::move(reader), std::move(live)});
  }
  std::ranges::stable_sort(found, std::greater(), [](const LiveSegment& segment) {
    return std::pair(segment.ref.max_seq_no, segment.ref.min_seq_no);
  });

  // Growing the outer vector moves the inner ones without moving their records, so the key views
  // in the map stay valid.
  std::vector<std::vector<DeleteRecord>> records;  // the keys below point there
  std::unordered_map<DocKeyView, std::uint64_t, KeyHash> deleted;
  for (const DeleteSegmentRef& ref : manifest.active_delete_segments) {
    records.push_back(deletes.read_delete_segment(ref.id));
    for (const DeleteRecord& record : records.back()) {
      std::uint64_t& last = deleted[record.key];
      last = std::max(last, record.seq_no);
    }
  }
  if (found.size() < 2 && deleted.empty()) return found;

  // A version that counts hides all older ones, as a deletion without end would.
  constexpr std::uint64_t kReplaced = ~std::uint64_t(0);
  for (LiveSegment& segment : found) {
    const bool is_oldest = &segment == &found.back();
    for (DocumentId document = 0; document < segment.live.size(); ++document) {
      const DocKeyView key = segment.reader->documents.doc_key(document);
      const auto deletion = deleted.find(key);
      // A deletion is compared with the newest change of the whole segment: for one that covers 5
      // to 9, deletion 9 hides nothing and deletion 10 does.
      const bool hidden = deletion != deleted.end() && deletion->second > segment.ref.max_seq_no;
      segment.live[document] = !hidden;
      // Nothing is looked up after the oldest segment, so its keys needn't enter the map.
      if (!hidden && !is_oldest) deleted.insert_or_assign(key, kReplaced);
    }
  }
  return found;
}

}  // namespace brask::search
