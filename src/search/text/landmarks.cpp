/*
 * Turns the tree of a pattern into a filter that skips text where no match can be. Landmarks::of
 * walks the tree anew for row lengths one to three, while Finder gathers neighbouring bytes, cuts
 * them where the neighbourhood ends and keeps the rarest row. The constructor packs the chosen
 * rows into eight bits of lookup tables. With AVX2, find tests 32 places at once by half bytes,
 * and is_at confirms a candidate by the sixteen bytes around it. A place found may still belong to
 * no match.
 */
#include "search/text/landmarks.h"

#include <algorithm>

#include "base/text/utf8.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace brask::search {

namespace {

using ByteSet = std::bitset<256>;

// How often each ASCII character stands in ten thousand bytes of source code.
constexpr std::uint16_t kFrequency[128] = {
    1,   1,   1,   1,   1,   1,   1,   1,   1,  166, 297, 1,  1,   1,    1,   1,   1,   1,   1,
    1,   1,   1,   1,   1,   1,   1,   1,   1,  1,   1,   1,  1,   1731, 5,   48,  36,  2,   5,
    12,  38,  132, 132, 80,  8,   129, 52,  85, 45,  99,  51, 40,  23,   18,  21,  15,  10,  17,
    16,  38,  59,  13,  62,  30,  2,   4,   69, 26,  73,  43, 105, 34,   27,  17,  75,  2,   15,
    60,  42,  69,  65,  60,  5,   71,  104, 85, 28,  16,  8,  24,  11,   3,   13,  12,  13,  1,
    401, 3,   299, 72,  227, 208, 611, 168, 83, 110, 330, 6,  63,  217,  121, 317, 278, 165, 17,
    334, 377, 451, 153, 58,  42,  62,  60,  11, 21,  6,   21, 1,   1,
};

// A place in a text holds one byte, so the shares of the accepted ones add up: x and X give 62 +
// 24 in ten thousand, or 0.0086. The cap at 1 keeps a further byte from making a row look more
// frequent.
double frequency(const ByteSet& bytes) {
  double sum = 0;
  for (std::size_t byte = 0; byte < 256; ++byte) {
    // Most texts have few others. Where they have many, the second half of a character says
    // more than the first.
    if (bytes[byte]) sum += byte < 128 ? kFrequency[byte] : byte < 0xC0 ? 0.5 : 1.5;
  }
  return std::min(sum / 10'000, 1.0);
}

// Both ends belong to the range. The counter is wider than a byte, as eight bits would wrap at
// 0xFF and the loop wouldn't end.
void add(ByteSet& bytes, unsigned first, unsigned last) {
  for (unsigned byte = first; byte <= last; ++byte) bytes.set(byte);
}

// Finds the rarest rows of one length.
class Finder {
 public:
  struct Found {
    std::vector<Landmarks::Row> rows;
    double frequency;
  };

  // `visits` bounds the work for all finders together: repetitions within each other are
  // visited again and again.
  Finder(std::size_t length, std::size_t& visits) : length_(length), visits_(visits) {}

  // Uses the finder up. The last run has nothing behind it that cuts it, so that is done here. The
  // result is empty if no run was long enough and no choice had rows for all its parts.
  std::optional<Found> in(const RegexTree& tree) && {
    add(tree);
    cut();
    return std::move(best_);
  }

 private:
  // Follows the order of the text and lengthens run_ while bytes are sure to be neighbours. When
  // the visits run out, the run so far still counts and the rest is ignored: the row may be worse,
  // but is still in every match.
  void add(const RegexTree& tree) {
    if (visits_ == 0) return cut();
    --visits_;
    switch (tree.kind) {
      case RegexTree::Kind::empty:
      case RegexTree::Kind::look:
        // Neither takes a byte, so the run goes on across it.
        return;
      case RegexTree::Kind::literal:
        for (const unsigned char byte : tree.text) run_.emplace_back().set(byte);
        return;
      case RegexTree::Kind::set:
        return add_set(tree);
      case RegexTree::Kind::group:
      case RegexTree::Kind::sequence:
        for (const RegexTree& part : tree.parts) add(part);
        return;
      case RegexTree::Kind::repeat:
        // A small fixed number of copies is written out: with length 3, xa{2}y becomes the run x,
        // a, a, y.
        if (tree.min == tree.max && tree.min <= length_) {
          for (std::uint32_t i = 0; i < tree.min; ++i) add(tree.parts[0]);
          return;
        }
        // The first one stands right behind what is before, the last one before what follows.
        if (tree.min > 0) add(tree.parts[0]);
        // How many copies stand between the first and the last is unknown. So ab+c gives the runs
        // ab and bc, but not abc. With a minimum of 0 not even one copy is sure.
        cut();
        if (tree.min > 0) add(tree.parts[0]);
        return;
      case RegexTree::Kind::choice: {
        cut();
        Found all{{}, 0};
        for (const RegexTree& part : tree.parts) {
          auto found = Finder(length_, visits_).in(part);
          // A part without a row could match where no row of the others stands, so the choice
          // gives nothing. What was found outside it stays in best_.
          if (!found) return;
          std::ranges::move(found->rows, std::back_inserter(all.rows));
          // A match holds a row of one part or another, so these frequencies are added, while
          // those of neighbouring bytes are multiplied.
          all.frequency += found->frequency;
        }
        if (!best_ || all.frequency < best_->frequency) best_ = std::move(all);
      }
    }
  }

  void add_set(const RegexTree& tree) {
    const auto& ranges = tree.set.ranges();
    std::size_t size = 0;
    for (const auto& range : ranges) size += range.last - range.first + 1;
    if (tree.of_bytes || ranges.back().last < 0x80) {
      ByteSet& bytes = run_.emplace_back();
      for (const auto& range : ranges) search::add(bytes, range.first, range.last);
      return;
    }
    // What a character may begin and end with.
    ByteSet first, last;
    // For more than 64 characters just the first and the last byte are worked out. Lead bytes rise
    // with the code, so the two ends of a range are enough: U+0400 to U+04FF gives 0xD0 to 0xD3.
    if (size > 64) {
      const auto lead = [](char32_t code) {
        return code < 0x80      ? code
               : code < 0x800   ? 0xC0 | code >> 6
               : code < 0x10000 ? 0xE0 | code >> 12
                                : 0xF0 | code >> 18;
      };
      for (const auto& range : ranges) {
        search::add(first, lead(range.first), lead(range.last));
        if (range.first < 0x80)
          search::add(last, range.first, std::min<char32_t>(range.last, 0x7F));
      }
      search::add(last, 0x80, 0xBF);
    } else {
      // All their bytes, if every character has the same number.
      std::vector<ByteSet> bytes;
      bool alike = true;
      for (const auto& range : ranges) {
        for (char32_t code = range.first; code <= range.last; ++code) {
          std::string text;
          append_utf8(text, code);
          // Compared before the resize, which would hide a longer character. The letters а to я
          // have two bytes each and give D0 to D1, then 80 to 8F with B0 to BF. A set of k and the
          // Kelvin sign has one and three, and isn't alike.
          alike = alike && (bytes.empty() || bytes.size() == text.size());
          bytes.resize(std::max(bytes.size(), text.size()));
          const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(text[at]); };
          for (std::size_t at = 0; at < text.size(); ++at) bytes[at].set(byte(at));
          first.set(byte(0));
          last.set(byte(text.size() - 1));
        }
      }
      if (alike) {
        run_.insert(run_.end(), bytes.begin(), bytes.end());
        return;
      }
    }
    run_.push_back(first);
    // The number of bytes between is unknown, so first ends one run and last begins another. For
    // an ASCII character both are the same byte.
    cut();
    run_.push_back(last);
  }

  // What follows doesn't stand right behind what is before.
  void cut() {
    // Tries each window of length_ bytes; a shorter run has none. The whole run is kept with the
    // place of the window, because is_at also compares the bytes around it.
    for (std::size_t i = 0; i + length_ <= run_.size(); ++i) {
      double all = 1;
      for (std::size_t at = i; at < i + length_; ++at) all *= frequency(run_[at]);
      if (!best_ || all < best_->frequency) best_ = {{{run_, i}}, all};
    }
    run_.clear();
  }

  std::size_t length_;
  std::size_t& visits_;
  std::vector<ByteSet> run_;  // neighbouring bytes of every match
  std::optional<Found> best_;
};

}  // namespace

std::optional<Landmarks> Landmarks::of(const RegexTree& tree) {
  // More than this, and reading everything is faster.
  constexpr double kTooOften = 0.01;
  std::optional<Finder::Found> best;
  std::size_t best_length = 0;
  for (std::size_t length = 1; length <= kMaxLength; ++length) {
    std::size_t visits = 10'000;
    auto found = Finder(length, visits).in(tree);
    // A longer row has to be rarer than the best shorter one to replace it.
    if (!found || (best && best->frequency <= found->frequency)) continue;
    best = std::move(found);
    best_length = length;
  }
  // The letter e alone, at 0.0611, is too frequent; q, at 0.0017, will do.
  if (!best || best->frequency > kTooOften) return std::nullopt;
  Landmarks landmarks(std::move(best->rows), best_length);
  // Where there are many rows, some had to be thrown together.
  if (landmarks.frequency_ > kTooOften) return std::nullopt;
  return landmarks;
}

Landmarks::Landmarks(std::vector<Row> rows, std::size_t length) : length_(length) {
  // Rows with the same bit should be alike.
  std::ranges::sort(rows, {}, [](const Row& row) { return row.bytes[row.start]._Find_first(); });
  for (std::size_t bit = 0; bit < 8; ++bit) {
    // Shares the sorted rows out evenly. Three rows get the bits 2, 5 and 7, and the other groups
    // stay empty: they accept nothing and add 0 to the frequency. Rows that share a bit are
    // blurred: ab and cd together also accept ad and cb.
    const std::size_t first = bit * rows.size() / 8, end = (bit + 1) * rows.size() / 8;
    double all = first < end;
    for (std::size_t at = 0; at < kAround; ++at) {
      ByteSet accepted;
      bool anything = false;
      for (std::size_t i = first; i < end; ++i) {
        // Before the start of the run this wraps to a huge number, so it counts as outside, too.
        // Nothing is known there, and any byte has to be accepted.
        const std::size_t place = rows[i].start + at - kBefore;  // or beyond the end
        if (place < rows[i].bytes.size()) {
          accepted |= rows[i].bytes[place];
        } else {
          anything = true;
        }
      }
      for (std::size_t byte = 0; byte < 257; ++byte) {
        if (anything || (byte < 256 && accepted[byte])) bits_[at][byte] |= 1 << bit;
      }
      if (at < kBefore || at >= kBefore + length) continue;
      all *= frequency(accepted);
      for (std::size_t byte = 0; byte < 256; ++byte) {
        if (!accepted[byte]) continue;
        // The half bytes of a group mix: a (0x61) and r (0x72) also let b (0x62) and q (0x71)
        // through, which is_at sorts out.
        low_[at - kBefore][byte & 15] |= 1 << bit;
        high_[at - kBefore][byte >> 4] |= 1 << bit;
      }
    }
    frequency_ += all;
  }
}

bool Landmarks::is_at(std::string_view text, std::size_t place) const {
  unsigned bits = 0xFF;
  // A bit survives if its group accepts all sixteen places. Once no bit is left, the remaining
  // places needn't be read.
  for (std::size_t step = 0; step < kAround && bits != 0; ++step) {
    const std::size_t i = (step + kBefore) % kAround;  // the rarest first
    const std::size_t at = place + i - kBefore;        // before the start it is huge
    bits &= bits_[i][at < text.size() ? static_cast<unsigned char>(text[at]) : 256];
  }
  return bits != 0;
}

#ifdef __x86_64__

// 32 places at once. Returns one at or behind which the rest has to be searched.
__attribute__((target("avx2"))) std::size_t Landmarks::find_fast(std::string_view text,
                                                                 std::size_t from,
                                                                 std::size_t last) const {
  const __m256i halves = _mm256_set1_epi8(0x0F);
  __m256i low[kMaxLength], high[kMaxLength];
  for (std::size_t at = 0; at < length_; ++at) {
    low[at] = _mm256_broadcastsi128_si256(
        _mm_loadu_si128(reinterpret_cast<const __m128i*>(low_[at].data())));
    high[at] = _mm256_broadcastsi128_si256(
        _mm_loadu_si128(reinterpret_cast<const __m128i*>(high_[at].data())));
  }
  // With `last` one behind the final possible start, the load for the last byte of a row ends at
  // the end of the text at the latest.
  for (; from + 32 <= last; from += 32) {
    __m256i bits = _mm256_set1_epi8(-1);
    for (std::size_t at = 0; at < length_; ++at) {
      const __m256i bytes =
          _mm256_loadu_si256(reinterpret_cast<const __m256i*>(text.data() + from + at));
      const __m256i by_low = _mm256_shuffle_epi8(low[at], _mm256_and_si256(bytes, halves));
      // There is no shift of single bytes. This one pulls in bits of the neighbour, which the mask
      // removes.
      const __m256i by_high =
          _mm256_shuffle_epi8(high[at], _mm256_and_si256(_mm256_srli_epi16(bytes, 4), halves));
      bits = _mm256_and_si256(bits, _mm256_and_si256(by_low, by_high));
    }
    const __m256i none = _mm256_cmpeq_epi8(bits, _mm256_setzero_si256());
    auto places = ~static_cast<unsigned>(_mm256_movemask_epi8(none));
    // Takes the lowest bit first and then clears it, so the leftmost place that is_at confirms is
    // returned.
    for (; places != 0; places &= places - 1) {
      const std::size_t place = from + static_cast<std::size_t>(__builtin_ctz(places));
      if (is_at(text, place)) return place;
    }
  }
  return from;
}

#endif

std::size_t Landmarks::find(std::string_view text, std::size_t from) const {
  // Otherwise the subtraction below would wrap.
  if (text.size() < length_) return text.npos;
  const std::size_t last = text.size() - length_ + 1;
#ifdef __x86_64__
  static const bool fast = __builtin_cpu_supports("avx2");
  if (fast) from = find_fast(text, from, last);
#endif
  // Confirms a place from find_fast at its first step, or searches the fewer than 32 places that
  // were left over.
  for (; from < last; ++from) {
    if (is_at(text, from)) return from;
  }
  return text.npos;
}

}  // namespace brask::search
