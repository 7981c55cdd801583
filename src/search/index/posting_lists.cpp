/*
 * Looks up terms in the mapped dictionary and reads their lists of documents from the mapped
 * postings. The constructor checks that both files agree on their counts and works out where each
 * bucket starts; get searches one bucket, and list_at cuts the list out of the postings by the
 * offsets of neighbouring entries. with_all decodes the shortest list and narrows it down by the
 * others. Lists are decoded only when asked for, so damage inside one shows up in documents or
 * keep_common, not in get.
 */
#include "search/index/posting_lists.h"

#include <algorithm>
#include <cassert>
#include <string>

#include "search/index/bytes.h"

namespace brask::search {

namespace {

// The top bit of each of eight bytes; one that is set means a varint goes on into the next byte.
constexpr std::uint64_t kHighBits = 0x8080808080808080;

// Goes through the varints of a list. Throws AppError where they make no sense.
class Documents {
 public:
  explicit Documents(const PostingList& list) : left_(list.count), in_(list.bytes) {}

  // The next document from `wanted` on; false when there is none.
  bool advance_to(DocumentId wanted) {
    while (!started_ || document_ < wanted) {
      if (left_ == 0) return false;
      if (started_ && left_ >= 8 && in_.size() >= 8) {
        // Eight distances of one byte each are passed over together.
        const auto eight = number_at<std::uint64_t>(in_, 0);
        constexpr std::uint64_t kEven = 0x00FF00FF00FF00FF;
        // Adds neighbouring bytes into four sums of 16 bits, and the multiplication below adds
        // those four up in the top 16 bits. Eight distances of at most 127 make at most 1016, so
        // nothing spills over.
        const std::uint64_t pairs = (eight & kEven) + (eight >> 8 & kEven);
        const std::uint64_t distance = pairs * 0x0001000100010001 >> 48;
        // Skips only while that stays below `wanted`, so no possible match is passed over and the
        // addition can't overflow. From 100 towards 120, eight distances of 2 lead to 116, and
        // next() walks the rest.
        if (!(eight & kHighBits) && distance < wanted - document_) {
          document_ += static_cast<DocumentId>(distance);
          in_.remove_prefix(8);
          left_ -= 8;
          continue;
        }
      }
      next();
    }
    return true;
  }
  DocumentId document() const { return document_; }

  // The next document of at least one that is left.
  DocumentId next() {
    std::uint32_t distance = 0;
    for (int shift = 0;; shift += 7) {
      if (in_.empty()) throw bad_index("posting varint ended unexpectedly");
      const auto byte = static_cast<unsigned char>(in_.front());
      in_.remove_prefix(1);
      // Seven bits a byte, the lowest first: 0xAC 0x02 gives 44 + (2 << 7) = 300.
      distance |= (byte & 0x7Fu) << shift;
      if (byte < 0x80) break;
      if (shift == 28) throw bad_index("posting varint is too large");
    }
    if (__builtin_add_overflow(document_, distance, &document_)) {
      throw bad_index("posting doc id delta overflow");
    }
    started_ = true;
    --left_;
    return document_;
  }

 private:
  std::uint32_t left_;
  std::string_view in_;
  DocumentId document_ = 0;
  bool started_ = false;
};

}  // namespace

std::vector<DocumentId> PostingList::documents() const {
  std::vector<DocumentId> all;
  // A count that the bytes can't hold must not cost its memory.
  all.reserve(std::min<std::size_t>(count, bytes.size()));
  if (as_varints) {
    Documents documents(*this);
    for (std::uint32_t left = count; left > 0; --left) all.push_back(documents.next());
  } else {
    // Dividing the size, rather than multiplying the count, leaves nothing to overflow.
    if (count > bytes.size() / sizeof(DocumentId))
      throw bad_index("posting doc ids are out of range");
    for (std::size_t at = 0; at < count; ++at) {
      all.push_back(number_at<DocumentId>(bytes, at * sizeof(DocumentId)));
    }
  }
  return all;
}

// Works in place: `kept` never gets ahead of the document being read, as each one read is written
// at most once. The reader only moves forward, which is why `documents` has to ascend.
void PostingList::keep_common(std::vector<DocumentId>& documents) const {
  auto kept = documents.begin();
  if (as_varints) {
    Documents mine(*this);
    for (const DocumentId document : documents) {
      // This list has ended, so the remaining documents can't be in it, and the erase below drops
      // them.
      if (!mine.advance_to(document)) break;
      if (mine.document() == document) *kept++ = document;
    }
  } else {
    const std::vector<DocumentId> mine = this->documents();
    // The output goes into `documents` itself, and set_intersection must not write over its input,
    // hence the copy.
    kept = std::ranges::set_intersection(std::vector(documents), mine, kept).out;
  }
  documents.erase(kept, documents.end());
}

PostingLists::PostingLists(SummedFile terms, SummedFile postings)
    : terms_(std::move(terms)), postings_(std::move(postings)) {
  ByteReader dictionary{terms_.unchecked()};
  const std::uint32_t count = take_header(dictionary, kTermDictionary);
  std::uint64_t total = 0;
  for (std::size_t bucket = 0; bucket < kTermBuckets; ++bucket) {
    total += dictionary.number<std::uint32_t>();
    // Running totals: bucket sizes 2, 0, 3 give the starts 0, 2, 2, 5. The sum is kept in 64 bits
    // so that it can't wrap around and match `count` by accident.
    starts_[bucket + 1] = static_cast<std::uint32_t>(total);
  }
  if (total != count) {
    throw bad_index("term dict bucket count mismatch: expected " + std::to_string(count) +
                    ", got " + std::to_string(total));
  }
  const std::uint64_t size = kTermEntriesOffset + kTermEntrySize * total;
  if (terms_.size() != size) {
    throw bad_index("term dict size mismatch: expected " + std::to_string(size) + " bytes, got " +
                    std::to_string(terms_.size()));
  }
  ByteReader lists{postings_.unchecked()};
  const Header header = take_header(lists, kPostings, 1);
  postings_version_ = header.version;
  if (header.count != count) {
    throw bad_index("posting term count mismatch: expected " + std::to_string(count) + ", got " +
                    std::to_string(header.count));
  }
  terms_.read(0, kTermEntriesOffset);
  postings_.read(0, kHeaderSize);
}

std::uint64_t PostingLists::key_at(std::uint32_t entry) const {
  return number_at<std::uint64_t>(
      terms_.read(kTermEntriesOffset + kTermEntrySize * std::uint64_t(entry), kTermEntrySize), 0);
}

std::uint32_t PostingLists::offset_at(std::uint32_t entry) const {
  return number_at<std::uint32_t>(
      terms_.read(kTermEntriesOffset + kTermEntrySize * std::uint64_t(entry), kTermEntrySize), 8);
}

PostingList PostingLists::list_at(std::uint32_t entry) const {
  const std::uint64_t start = offset_at(entry);
  // No length is stored with an entry; a list ends where the next one starts, or at the end of the
  // file for the last.
  const std::uint64_t end = entry + 1 < term_count() ? offset_at(entry + 1) : postings_.size();
  // Also catches offsets that descend, since `start` then lies beyond `end`.
  if (end > postings_.size() || start + sizeof(std::uint32_t) > end) {
    throw bad_index("posting count header is out of range");
  }
  ByteReader in{postings_.read(start, end - start)};
  // Version 1 has plain numbers and version 2 varints; from version 3 on a byte after the count
  // decides for each list.
  PostingList list{.count = in.number<std::uint32_t>(), .as_varints = postings_version_ > 1};
  if (postings_version_ > 2) {
    if (in.left.empty()) throw bad_index("posting encoding is out of range");
    const auto encoding = in.number<std::uint8_t>();
    if (encoding > 1) throw bad_index("invalid posting encoding: " + std::to_string(encoding));
    list.as_varints = encoding == 1;
  }
  list.bytes = in.left;
  return list;
}

std::optional<PostingList> PostingLists::get(Term term) const {
  const std::size_t bucket = bucket_of_term(term);
  std::uint64_t low = starts_[bucket], high = starts_[bucket + 1];
  // Terms are spread like random numbers, so their place can be guessed. Where they
  // aren't, halving finds them.
  std::uint64_t least = 0, most = std::uint64_t(1) << 32;  // what they can be in the range
  for (int step = 0; low < high; ++step) {
    // With 100 entries and the full range of terms, 0x40000000 is a quarter of the way, so the
    // guess is entry 25. As `least` <= `term` < `most` holds throughout, the guess stays below
    // `high` and the divisor isn't zero.
    const std::uint64_t guess = (term - least) * (high - low) / (most - least);
    const std::uint64_t middle = low + (step < 4 ? guess : (high - low) / 2);
    const std::uint64_t key = key_at(static_cast<std::uint32_t>(middle));
    if (key == term) return list_at(static_cast<std::uint32_t>(middle));
    if (key > term) {
      high = middle;
      // A stored key has 64 bits and may exceed the range of terms; the bound must not grow
      // because of it.
      most = std::min(key, most);
    } else {
      low = middle + 1;
      least = key + 1;
    }
  }
  return std::nullopt;
}

std::vector<DocumentId> PostingLists::with_all(std::span<const Term> terms) const {
  assert(!terms.empty());
  std::vector<PostingList> lists;
  for (const Term term : terms) {
    const auto list = get(term);
    if (!list) return {};
    lists.push_back(*list);
  }
  // The shortest list bounds the result, so starting with it keeps the decoded vector and every
  // later comparison small.
  std::ranges::sort(lists, {}, &PostingList::count);
  std::vector<DocumentId> documents = lists.front().documents();
  for (const PostingList& list : std::span(lists).subspan(1)) {
    if (documents.empty()) break;
    list.keep_common(documents);
  }
  return documents;
}

}  // namespace brask::search
