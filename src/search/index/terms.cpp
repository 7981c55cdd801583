/*
 * Turns a document's text or a query's literal into numeric terms. Both sides fold case and pick
 * pieces with the same functions, so the terms of a literal can be found among a document's.
 * Sparse n-grams are chosen by the CRC-32 weights of neighbouring characters; trigram mode takes
 * every three bytes. A document's terms pass a small filter and a hash table, which leave each
 * once in order of appearance; a query's are sorted, and may be cut to a few that cover the
 * literal.
 */
#include "search/index/terms.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "base/text/case_fold.h"
#include "search/index/crc32.h"

namespace brask::search {

namespace {

// Texts as a sequence of characters. `add` runs the CRC-32 over one of them.
struct AsciiText {
  std::string_view bytes;

  std::size_t size() const { return bytes.size(); }
  std::uint32_t add(std::uint32_t state, std::size_t at) const {
    return crc32_step(state, bytes[at]);
  }
};

struct Utf8Text {
  std::string_view bytes;
  std::vector<std::uint32_t> starts;  // of each character, and the end

  // A character starts at each byte that isn't 10xxxxxx: the bytes 61 C3 A9 give the starts 0 and
  // 1 and the end 3, so size() is 2.
  explicit Utf8Text(std::string_view text) : bytes(text) {
    for (std::size_t at = 0; at < text.size(); ++at) {
      if ((text[at] & 0xC0) != 0x80) starts.push_back(static_cast<std::uint32_t>(at));
    }
    starts.push_back(static_cast<std::uint32_t>(text.size()));
  }
  std::size_t size() const { return starts.size() - 1; }
  std::uint32_t add(std::uint32_t state, std::size_t at) const {
    for (std::uint32_t byte = starts[at]; byte < starts[at + 1]; ++byte) {
      state = crc32_step(state, bytes[byte]);
    }
    return state;
  }
};

bool is_ascii(std::string_view text) {
  return std::ranges::none_of(text, [](char byte) { return byte < 0; });
}

// Calls back with each sparse n-gram: its first character, the one behind it, and its
// CRC-32. Ordered by both.
template <class Text, class Found>
void each_sparse_ngram(const Text& text, const TokenizerOptions& options,
                       std::vector<std::uint32_t>& weights, Found found) {
  if (text.size() < 3) return;
  const std::size_t pairs = text.size() - 1;
  weights.resize(pairs);
  for (std::size_t pair = 0; pair < pairs; ++pair) {
    weights[pair] = ~text.add(text.add(~0u, pair), pair + 1);
  }

  // How far the last pair is from the first.
  const std::size_t nearest = std::max<std::size_t>(options.min_sparse_len, 3) - 2;
  // An n-gram of n characters has n - 1 pairs, the last of them n - 2 behind the first: 3
  // characters give 1.
  const std::size_t farthest = std::max<std::size_t>(options.max_sparse_len, 3) - 2;
  for (std::size_t first = 0; first + nearest < pairs; ++first) {
    const std::uint32_t weight = weights[first];
    const std::size_t end = first + std::min(farthest, pairs - 1 - first);
    // Undoing the final inversion gives the running CRC state after two characters, so each longer
    // n-gram costs just one more character.
    std::uint32_t state = ~weight;
    std::uint32_t between = 0;  // the heaviest pair inside
    // An n-gram is taken when both outer pairs are heavier than all between and its length allows.
    // With weights 5, 2, 3, 9 the first pair can end at 2, 3 and 9, then stops since 9 is above 5.
    // Pairs outside don't matter, so a literal's n-grams are the same within a longer text.
    for (std::size_t last = first + 1; last <= end && between < weight; ++last) {
      // Ahead of the continue, since a skipped character still belongs to later n-grams.
      state = text.add(state, last + 1);
      if (weights[last] <= between) continue;
      if (last >= first + nearest) found(first, last + 2, ~state);
      between = weights[last];
    }
  }
}

bool is_identifier(char byte) {
  return (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z') ||
         (byte >= '0' && byte <= '9') || byte == '_';
}

// Identifiers too short or too even to have a sparse n-gram are found by trigrams.
template <class Found>
void each_identifier_trigram(std::string_view text, const TokenizerOptions& options,
                             std::vector<std::uint32_t>& weights, Found found) {
  if (options.min_sparse_len <= 3) return;  // then every three characters are one
  for (auto from = text.begin(); from != text.end();) {
    from = std::find_if(from, text.end(), is_identifier);
    const auto to = std::find_if_not(from, text.end(), is_identifier);
    const std::string_view run(from, to);
    from = to;
    if (run.size() < options.min_sparse_len) continue;
    bool has_ngram = false;
    each_sparse_ngram(AsciiText{run}, options, weights,
                      [&](std::size_t, std::size_t, Term) { has_ngram = true; });
    if (has_ngram) continue;
    for (std::size_t at = 0; at + 3 <= run.size(); ++at) found(crc32(run.substr(at, 3)));
  }
}

template <class Found>
void each_trigram(std::string_view text, Found found) {
  // Without unsigned char, a byte above 127 would spread its sign over the others. "abc" becomes
  // 0x636261.
  const auto byte = [&](std::size_t at) { return Term(static_cast<unsigned char>(text[at])); };
  for (std::size_t at = 0; at + 3 <= text.size(); ++at) {
    found(byte(at) | byte(at + 1) << 8 | byte(at + 2) << 16);
  }
}

constexpr std::size_t kRecent = 4096;

// Where a term belongs in a table of `size` places, a power of two.
std::size_t place_of(Term term, std::size_t size) {
  // The upper bits of the product choose the place: 0x80000000 in 4096 places is 2048. Term 0
  // lands at 0.
  return std::uint64_t(term * 0x9E3779B1u) * size >> 32;
}

struct Ngram {
  std::size_t start;
  std::size_t end;
  Term term;
};

// As few as cover the whole text; all of them when they leave a gap.
std::vector<Ngram> covering(const std::vector<Ngram>& ngrams, std::size_t characters) {
  std::vector<Ngram> cover;
  std::size_t covered = 0;
  for (auto next = ngrams.begin(); covered < characters;) {
    const Ngram* longest = nullptr;
    // Starts ascend, so next never goes back: what was passed over ends no later than the one
    // chosen. Of [0,3), [0,5), [1,4), [4,8) over 8 characters, [0,5) and [4,8) are kept.
    for (; next != ngrams.end() && next->start <= covered; ++next) {
      if (!longest || next->end > longest->end) longest = &*next;
    }
    if (!longest || longest->end <= covered) return ngrams;
    cover.push_back(*longest);
    covered = longest->end;
  }
  return cover;
}

}  // namespace

const std::vector<Term>& DocumentTerms::of(std::string_view bytes) {
  fold_case(bytes, folded_);
  // Cleared before make_slots, which enters whatever terms_ holds into the new table.
  terms_.clear();
  has_zero_ = false;
  make_slots(std::bit_ceil(std::max<std::size_t>(folded_.size() / 2, 256)));

  // Most terms come again soon. Those are dropped here, without a branch.
  recent_.assign(kRecent, 0);
  // Term 0 is looked up at place 0, where a zero would pass for an earlier visit; 1 belongs at
  // place 2531.
  recent_[0] = 1;  // whose place is another one, so that no term seems to be known
  std::array<Term, 1024> fresh;
  std::size_t count = 0;
  const auto take = [&, recent = recent_.data()](Term term) {
    Term& known = recent[place_of(term, kRecent)];
    // Written every time, but count moves only for a term the filter doesn't know, so a repeat is
    // overwritten by the next. A term that was displaced comes through again, and is_new() drops
    // it.
    fresh[count] = term;
    count += known != term;
    known = term;
    if (count == fresh.size()) add({fresh.data(), std::exchange(count, 0)});
  };

  const auto collect = [&](const auto& text) {
    if (text.size() < options_.min_sparse_len) return;
    each_sparse_ngram(text, options_, weights_,
                      [&](std::size_t, std::size_t, Term term) { take(term); });
    each_identifier_trigram(folded_, options_, weights_, take);
  };
  if (options_.mode == TokenizerMode::trigram) {
    each_trigram(folded_, take);
  } else if (is_ascii(folded_)) {
    collect(AsciiText{folded_});
  } else {
    collect(Utf8Text(folded_));
  }
  // The last terms, fewer than 1024, are still waiting in fresh.
  add({fresh.data(), count});
  return terms_;
}

void DocumentTerms::make_slots(std::size_t count) {
  slots_.assign(count, 0);
  for (const Term term : terms_) is_new(term);
}

bool DocumentTerms::is_new(Term term) {
  // 0 marks a free slot, so the term 0 has a flag of its own.
  if (term == 0) return !std::exchange(has_zero_, true);
  std::size_t slot = place_of(term, slots_.size());
  // Ends at a free slot, since add() keeps at least half of them free.
  for (; slots_[slot] != 0; slot = (slot + 1) & (slots_.size() - 1)) {
    if (slots_[slot] == term) return false;
  }
  slots_[slot] = term;
  return true;
}

void DocumentTerms::add(std::span<const Term> terms) {
  const std::size_t most = terms_.size() + terms.size();
  // Counts all as new: 100 known and 100 given are too many for 256 slots, so there will be 1024.
  if (most * 2 > slots_.size()) make_slots(std::bit_ceil(most * 4));
  for (const Term term : terms) {
    if (is_new(term)) terms_.push_back(term);
  }
}

namespace {

std::vector<Term> query_terms(std::string_view literal, const TokenizerOptions& options, bool all) {
  std::string folded;
  fold_case(literal, folded);
  std::vector<Term> terms;
  if (options.mode == TokenizerMode::trigram) {
    each_trigram(folded, [&](Term term) { terms.push_back(term); });
  } else if (const Utf8Text text(folded); text.size() >= options.min_sparse_len) {
    std::vector<Ngram> ngrams;
    std::vector<std::uint32_t> weights;
    each_sparse_ngram(text, options, weights, [&](std::size_t start, std::size_t end, Term term) {
      ngrams.push_back({start, end, term});
    });
    // A document with the literal has these n-grams too, so a few that cover it are enough to look
    // for.
    if (!all) ngrams = covering(ngrams, text.size());
    for (const Ngram& ngram : ngrams) terms.push_back(ngram.term);
  }
  // unique drops only neighbours, hence the sort. A literal below the minimum length arrives here
  // without terms and gives an empty list.
  std::ranges::sort(terms);
  terms.erase(std::ranges::unique(terms).begin(), terms.end());
  return terms;
}

}  // namespace

std::vector<Term> collect_query_posting_terms(std::string_view literal, TokenizerOptions options) {
  return query_terms(literal, options, false);
}

std::vector<Term> all_query_posting_terms(std::string_view literal, TokenizerOptions options) {
  return query_terms(literal, options, true);
}

}  // namespace brask::search
