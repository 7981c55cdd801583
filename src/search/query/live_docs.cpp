/*
 * Works out which documents a newer one with the same key, or a hidden key, makes stale. Threads
 * first take one segment after another, hash its keys and apply the hidden ones. Then one thread
 * puts all hashes into a single table, from the newest segment to the oldest, and marks each
 * document whose key is already there.
 */
#include "search/query/live_docs.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "base/async/parallel.h"

namespace brask::search {

namespace {

struct Place {
  std::uint32_t segment;
  DocumentId document;
};

// Finds documents with the same key.
class Keys {
 public:
  // `documents` must be no less than what is added: more than half of the slots then stay free, so
  // add() always comes to an end. The size is a power of two for the mask: 3 documents give 7,
  // thus 8 slots.
  Keys(std::span<const std::shared_ptr<const SegmentReader>> segments, std::size_t documents)
      : segments_(segments), slots_(std::bit_ceil(2 * documents + 1)) {}

  // False when there is one already.
  bool add(std::size_t hash, Place place) {
    for (std::size_t slot = hash;; ++slot) {
      Slot& at = slots_[slot & (slots_.size() - 1)];
      if (at.hash == 0) {
        // The lowest bit keeps a used slot from looking free when the hash is 0. Hashes 0 and 1
        // become the same by that, so the keys themselves must be compared.
        at = {hash | 1, place};
        return true;
      }
      if (at.hash == (hash | 1) && key_at(at.place) == key_at(place)) return false;
    }
  }

 private:
  struct Slot {
    std::size_t hash = 0;  // of a free one; all others are odd
    Place place;
  };
  DocKeyView key_at(Place place) const { return segments_[place.segment]->doc_key(place.document); }

  std::span<const std::shared_ptr<const SegmentReader>> segments_;
  std::vector<Slot> slots_;
};

}  // namespace

LiveDocs::LiveDocs(std::span<const std::shared_ptr<const SegmentReader>> segments,
                   const HiddenKeys& hidden)
    : live_(segments.size()) {
  if (segments.size() < 2 && hidden.empty()) return;

  // To read the keys takes most of the time.
  std::vector<std::vector<std::size_t>> hashes(segments.size());
  std::atomic<std::size_t> next = 0;
  in_parallel(std::min(segments.size(), processor_count()), [&] {
    for (std::size_t segment; (segment = next++) < segments.size();) {
      const SegmentReader& reader = *segments[segment];
      live_[segment].assign(reader.doc_count(), true);
      for (DocumentId document = 0; document < reader.doc_count(); ++document) {
        const DocKeyView key = reader.doc_key(document);
        hashes[segment].push_back(HashKey()(key));
        if (hidden.empty()) continue;
        const auto found = hidden.find(key);
        // With an equal number the document stays: one hidden at 5 is still live in a segment that
        // goes up to 5, but not in one that ends at 4.
        if (found == hidden.end() || found->second <= reader.meta().max_seq_no) continue;
        live_[segment][document] = false;
      }
    }
  });

  std::size_t documents = 0;
  for (const auto& segment : hashes) documents += segment.size();
  Keys keys(segments, documents);
  for (std::uint32_t segment = 0; segment < segments.size(); ++segment) {
    for (DocumentId document = 0; document < hashes[segment].size(); ++document) {
      // Hidden documents are added too, so that an older one with their key can't become live in
      // their place.
      if (!keys.add(hashes[segment][document], {segment, document})) {
        live_[segment][document] = false;
      }
    }
  }
}

}  // namespace brask::search
