/*
 * Maps characters, or single bytes, to a small number of symbols, such that characters which no
 * set of a pattern tells apart share one. The constructor cuts the range of codes into intervals
 * at the borders of the sets, groups the intervals and numbers the groups. at() and before() then
 * step through a text in either direction, and holds() decides assertions from the flags kept for
 * both sides of a symbol.
 */
#include "search/text/alphabet.h"

#include <algorithm>
#include <unordered_map>

#include "search/text/regex_parser.h"

namespace brask::search {

namespace {

constexpr std::size_t kMaxSymbols = 65'000;
const CharacterSet kLineFeeds{{'\n', '\n'}};
const CharacterSet kAsciiWords{{'0', '9'}, {'A', 'Z'}, {'_', '_'}, {'a', 'z'}};

struct Character {
  char32_t code;
  std::uint8_t length;  // 0 if there is none
};

// Decodes the UTF-8 character that begins at `start`, which must be inside the text. Cut off,
// overlong and surrogate forms have length 0.
Character character_at(std::string_view text, std::size_t start) {
  const auto first = static_cast<unsigned char>(text[start]);
  if (first < 0x80) return {first, 1};
  const std::uint8_t length = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  if (first < 0xC2 || first > 0xF4 || text.size() - start < length) return {0, 0};
  // Keeps the payload of the first byte. For C3 A9 the mask is 0x1F, which leaves 3, and 3 << 6 |
  // 0x29 is 0xE9.
  char32_t code = first & (0x7F >> length);
  for (std::size_t i = 1; i < length; ++i) {
    const auto next = static_cast<unsigned char>(text[start + i]);
    if ((next & 0xC0) != 0x80) return {0, 0};
    code = code << 6 | (next & 0x3F);
  }
  // Two bytes need no check of their range, since first bytes below C2 are refused above. A code
  // shifted to 0x1B is a surrogate, D800 to DFFF.
  const bool valid = length == 2 || (length == 3 && code >= 0x800 && (code >> 11) != 0x1B) ||
                     (length == 4 && code >= 0x10000 && code <= CharacterSet::kLastCharacter);
  return valid ? Character{code, length} : Character{0, 0};
}

// Goes back over at most three continuation bytes and decodes from there. The character must end
// just at `end`: in C3 A9 80 the last byte belongs to none. `end` must not be 0.
Character character_before(std::string_view text, std::size_t end) {
  std::size_t start = end - 1;
  while (start > 0 && end - start < 4 && (text[start] & 0xC0) == 0x80) --start;
  const Character character = character_at(text, start);
  return start + character.length == end ? character : Character{0, 0};
}

}  // namespace

bool holds(Look look, unsigned left, unsigned right) {
  switch (look) {
    case Look::text_start:
      return left & kTextEdge;
    case Look::text_end:
      return right & kTextEdge;
    case Look::line_start:
      return left & (kTextEdge | kLineFeed);
    case Look::line_end:
      return right & (kTextEdge | kLineFeed);
    case Look::word_boundary:
      // The sides differ in the flag exactly when one is a word's and the other isn't.
      return (left ^ right) & kWord;
    case Look::no_word_boundary:
      return !((left ^ right) & kWord);
    case Look::ascii_word_boundary:
      return (left ^ right) & kAsciiWord;
    case Look::no_ascii_word_boundary:
      return !((left ^ right) & kAsciiWord);
    case Look::no_word_before:
      // kNoCharacter fails this too, so it isn't the same as the negation of kWord.
      return !(left & (kWord | kNoCharacter));
    case Look::no_word_after:
      return !(right & (kWord | kNoCharacter));
  }
  return false;
}

Alphabet::Alphabet(const std::vector<CharacterSet>& sets, bool of_bytes, bool with_words)
    : of_bytes_(of_bytes), with_words_(with_words) {
  std::vector<const CharacterSet*> told_apart = {&kLineFeeds, &kAsciiWords};
  if (with_words && !of_bytes) told_apart.push_back(&word_characters());
  for (const CharacterSet& set : sets) told_apart.push_back(&set);

  // Starting at 0 puts every code into some interval, which symbol() relies on.
  starts_ = {0, 0x80};
  for (const CharacterSet* set : told_apart) {
    for (const auto& range : set->ranges()) {
      starts_.push_back(range.first);
      starts_.push_back(range.last + 1);
    }
  }
  std::ranges::sort(starts_);
  starts_.erase(std::unique(starts_.begin(), starts_.end()), starts_.end());

  // Each set splits the groups that it cuts.
  std::vector<std::uint32_t> group(starts_.size());
  std::uint32_t groups = 1;
  // Intervals of one group that lie in the set move to one new group together. From group 0 for
  // all, ASCII becomes group 1, then the line feed group 2. A group wholly inside the set leaves
  // its old number unused, so symbols are numbered afresh below.
  const auto split = [&](const CharacterSet& set) {
    std::unordered_map<std::uint32_t, std::uint32_t> moved;
    for (const auto& range : set.ranges()) {
      auto at = std::ranges::lower_bound(starts_, range.first) - starts_.begin();
      for (; at < std::ssize(starts_) && starts_[at] <= range.last; ++at) {
        const auto [to, is_new] = moved.try_emplace(group[at], groups);
        groups += is_new;
        group[at] = to->second;
      }
    }
  };
  // Keeps ASCII apart from the rest, so that the first code of a group can speak for all of it
  // when compared with 0x7F.
  split({{0, 0x7F}});
  for (const CharacterSet* set : told_apart) split(*set);

  sides_ = {{kTextEdge, kTextEdge}, {kNoCharacter, kNoCharacter}};
  std::unordered_map<std::uint32_t, Symbol> known;
  for (std::size_t i = 0; i < starts_.size(); ++i) {
    const char32_t code = starts_[i];
    const auto [symbol, is_new] = known.try_emplace(group[i], static_cast<Symbol>(size()));
    symbols_.push_back(symbol->second);
    if (!is_new) continue;
    if (size() > kMaxSymbols) throw BadPattern("the pattern tells too many characters apart");
    const bool is_character = !of_bytes || code < 0x80;
    const auto side = static_cast<std::uint8_t>(
        (code == '\n' ? kLineFeed : 0) | (kAsciiWords.contains(code) ? kAsciiWord : 0) |
        (with_words && is_character && word_characters().contains(code) ? kWord : 0));
    sides_.push_back({side, side});
    // A byte may begin a word's character, end one, or both.
    if (of_bytes && code > 0x7F) {
      sides_.insert(sides_.end(), {{kWord, 0}, {0, kWord}, {kWord, kWord}});
    }
  }
  low_.resize(of_bytes ? 0x100 : 0x10000);
  for (std::size_t i = 0; i < starts_.size() && starts_[i] < low_.size(); ++i) {
    const std::size_t end = i + 1 < starts_.size() ? starts_[i + 1] : low_.size();
    // Codes below the size of the table are looked up directly; symbol() searches the intervals
    // for the others.
    std::fill(low_.begin() + starts_[i], low_.begin() + std::min(end, low_.size()), symbols_[i]);
  }
}

Symbol Alphabet::symbol(char32_t code) const {
  if (code < low_.size()) return low_[code];
  // The interval before the first start above `code` holds it: with starts 0, 10 and 11, code 10
  // gives the second.
  return symbols_[std::ranges::upper_bound(starts_, code) - starts_.begin() - 1];
}

Alphabet::Step Alphabet::byte(std::string_view text, std::size_t start) const {
  const auto value = static_cast<unsigned char>(text[start]);
  Symbol symbol = low_[value];
  // The offsets follow the order in which the constructor adds the variants. For é, C3 A9, the
  // first byte gets 1 and the second 2.
  if (value > 0x7F && with_words_) {
    const Character next = character_at(text, start);
    const Character last = character_before(text, start + 1);
    if (next.length && word_characters().contains(next.code)) symbol += 1;
    if (last.length && word_characters().contains(last.code)) symbol += 2;
  }
  return {symbol, 1};
}

Alphabet::Step Alphabet::at(std::string_view text, std::size_t start) const {
  if (of_bytes_) return byte(text, start);
  const Character character = character_at(text, start);
  // An invalid byte is stepped over alone, so the text after it is still read.
  if (character.length == 0) return {kInvalid, 1};
  return {symbol(character.code), character.length};
}

Alphabet::Step Alphabet::before(std::string_view text, std::size_t end) const {
  if (of_bytes_) return byte(text, end - 1);
  const Character character = character_before(text, end);
  if (character.length == 0) return {kInvalid, 1};
  return {symbol(character.code), character.length};
}

// Whether `at` lies inside a valid character. It finds the nearest byte before that isn't a
// continuation, and asks whether its character reaches past `at`: in C3 A9 position 1 does split,
// as 2 > 1.
bool Alphabet::splits(std::string_view text, std::size_t at) const {
  if (of_bytes_ || at >= text.size() || (text[at] & 0xC0) != 0x80) return false;
  for (std::size_t length = 1; length <= std::min<std::size_t>(at, 3); ++length) {
    if ((text[at - length] & 0xC0) == 0x80) continue;
    return character_at(text, at - length).length > length;
  }
  return false;
}

std::vector<bool> Alphabet::symbols_of(const CharacterSet& set) const {
  std::vector<bool> symbols(size());
  for (std::size_t i = 0; i < starts_.size(); ++i) {
    // Looks at the first code of each interval only, so the set's borders must be among those the
    // constructor was given.
    if (!set.contains(starts_[i])) continue;
    const std::size_t variants = of_bytes_ && starts_[i] > 0x7F ? 4 : 1;
    std::fill_n(symbols.begin() + symbols_[i], variants, true);
  }
  return symbols;
}

}  // namespace brask::search
