/*
 * Gathers pairs of term and document as 64-bit numbers and hands them to a PostingWriter term by
 * term. append_terms spreads them over 256 parts by their top byte, and each_term sorts one part
 * after another, which yields the terms in dictionary order. Once the postings reach the memory
 * limit, spill writes them to the scratch file as a sorted run, and finish then merges the runs
 * instead of writing from memory. All of this rests on documents arriving in ascending order.
 */
#include "search/index/posting_buckets.h"

#include <algorithm>
#include <functional>
#include <queue>
#include <string>
#include <utility>

#include "search/index/bytes.h"

namespace brask::search {

namespace {

constexpr int kPartShift = 56;

std::uint32_t order_of(std::uint64_t posting) { return static_cast<std::uint32_t>(posting >> 32); }

// Sorts by the bits from `shift` on, and keeps what is equal in order.
void sort_by(int shift, const std::vector<std::uint64_t>& from, std::vector<std::uint64_t>& to) {
  constexpr std::size_t kDigits = 4096;
  std::array<std::uint32_t, kDigits> starts{};
  for (const std::uint64_t posting : from) ++starts[posting >> shift & (kDigits - 1)];
  std::uint32_t start = 0;
  // Turns counts into starting places: 2, 3, 1 become 0, 2, 5.
  for (std::uint32_t& count : starts) start += std::exchange(count, start);
  // Filling each digit's places from the front, in the order of `from`, is what keeps equal
  // postings in order.
  for (const std::uint64_t posting : from) to[starts[posting >> shift & (kDigits - 1)]++] = posting;
}

// Appends how far each document is from the one before it, and gives the last one.
DocumentId append_distances(std::string& varints, DocumentId before,
                            std::span<const std::uint64_t> postings) {
  for (const std::uint64_t posting : postings) {
    const auto document = static_cast<DocumentId>(posting);
    append_varint(varints, document - before);
    before = document;
  }
  return before;
}

// One term of a run: its documents as varints, but for the first.
struct RunEntry {
  std::uint32_t order;
  std::uint32_t count;
  DocumentId first;
  DocumentId last;
  std::string_view varints;

  // Members are read in the order of their declaration, which has to match the order in which
  // spill writes them.
  explicit RunEntry(ByteReader& in)
      : order(in.number<std::uint32_t>()),
        count(in.number<std::uint32_t>()),
        first(in.number<std::uint32_t>()),
        last(in.number<std::uint32_t>()),
        varints(in.text()) {}
};

}  // namespace

PostingBuckets::PostingBuckets(const std::filesystem::path& directory, std::size_t most_memory)
    : most_memory_(most_memory), runs_(directory) {}

void PostingBuckets::append_terms(DocumentId document, std::span<const Term> terms) {
  for (const Term term : terms) {
    const Posting posting = Posting(dictionary_order(term)) << 32 | document;
    parts_[posting >> kPartShift].push_back(posting);
  }
  count_ += terms.size();
  // Checked only after a whole document, so its terms can carry the postings past the limit.
  if (count_ * sizeof(Posting) >= most_memory_) spill();
}

void PostingBuckets::each_term(const auto& found) {
  for (std::vector<Posting>& part : parts_) {
    // Documents came in order, so only the terms have to be sorted.
    if (part.size() < 4096) {
      std::ranges::sort(part);
    } else {
      // A part shares its top 8 bits, so two passes of 12 bits, from bit 32 and from bit 44, sort
      // the other 24 bits of the order. The lower digit must go first, and the second pass puts
      // the result back into `part`.
      sorted_.resize(part.size());
      sort_by(32, part, sorted_);
      sort_by(44, sorted_, part);
    }
    for (auto from = part.begin(); from != part.end();) {
      auto to = from + 1;
      while (to != part.end() && order_of(*to) == order_of(*from)) ++to;
      found(order_of(*from), std::span<const Posting>(from, to));
      from = to;
    }
    part.clear();
  }
  count_ = 0;
}

void PostingBuckets::finish(PostingWriter& writer) {
  if (!run_ends_.empty()) {
    // The rest in memory becomes the last run, so that merge_runs has a single source. That run
    // may be empty, which look_ahead passes over.
    spill();
    merge_runs(writer);
    return;
  }
  std::string varints;
  each_term([&](std::uint32_t order, std::span<const Posting> postings) {
    varints.clear();
    append_distances(varints, 0, postings);
    writer.add(term_in_order(order), static_cast<std::uint32_t>(postings.size()), varints);
  });
  parts_ = {};
}

void PostingBuckets::spill() {
  std::string& run = runs_.buffer();
  std::string varints;
  each_term([&](std::uint32_t order, std::span<const Posting> postings) {
    varints.clear();
    // The first and last documents are kept as plain numbers so that merge_runs can join lists
    // without decoding their varints.
    const auto first = static_cast<DocumentId>(postings.front());
    const DocumentId last = append_distances(varints, first, postings.subspan(1));
    append_number(run, order);
    append_number(run, static_cast<std::uint32_t>(postings.size()));
    append_number(run, first);
    append_number(run, last);
    append_text(run, varints);
    runs_.flush_if_full();
  });
  run_ends_.push_back(runs_.size());
}

void PostingBuckets::merge_runs(PostingWriter& writer) {
  // Gives up the memory of the parts before the merge needs its own.
  parts_ = {};
  const std::string_view bytes = runs_.bytes();
  std::vector<ByteReader> runs;
  // The next term of every run; those of equal order come in the order of the runs,
  // and so of the documents.
  using Next = std::pair<std::uint32_t, std::size_t>;
  std::priority_queue<Next, std::vector<Next>, std::greater<>> next;
  const auto look_ahead = [&](std::size_t run) {
    if (!runs[run].left.empty()) next.emplace(number_at<std::uint32_t>(runs[run].left, 0), run);
  };
  std::uint64_t start = 0;
  for (const std::uint64_t end : run_ends_) {
    runs.push_back({bytes.substr(start, end - start)});
    look_ahead(runs.size() - 1);
    start = end;
  }

  std::string varints;
  while (!next.empty()) {
    const std::uint32_t order = next.top().first;
    std::uint32_t count = 0;
    DocumentId before = 0;
    varints.clear();
    while (!next.empty() && next.top().first == order) {
      const std::size_t run = next.top().second;
      next.pop();
      const RunEntry entry(runs[run]);
      // Only the distance across the seam is new. If one run has documents 5 and 9 and the next
      // has 12 and 15, then 5, 4 is followed by 12 - 9 = 3 and the stored 3.
      append_varint(varints, entry.first - before);
      varints += entry.varints;
      before = entry.last;
      count += entry.count;
      // A run has each term once, so what follows is a later term and the inner loop doesn't meet
      // this run again.
      look_ahead(run);
    }
    writer.add(term_in_order(order), count, varints);
  }
}

}  // namespace brask::search
