// Alphabet: all characters that a pattern treats alike are one symbol. So an automaton has
// few columns, and a step takes a whole character.
//
// Patterns that match single bytes beyond ASCII get an alphabet of bytes instead.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "search/text/character_set.h"
#include "search/text/regex_tree.h"

namespace brask::search {

using Symbol = std::uint16_t;

// What a look asks about the text on one side of it.
enum Side : std::uint8_t {
  kTextEdge = 1,  // there is none
  kLineFeed = 2,
  kWord = 4,
  kAsciiWord = 8,
  kNoCharacter = 16,  // a byte that belongs to none
};
bool holds(Look look, unsigned left, unsigned right);

class Alphabet {
 public:
  // The sets are those that the pattern tells apart; of bytes, if `of_bytes`. Looks that
  // ask for words of every script need `with_words`.
  Alphabet(const std::vector<CharacterSet>& sets, bool of_bytes, bool with_words);

  bool of_bytes() const { return of_bytes_; }
  std::size_t size() const { return sides_.size(); }
  // Stands behind the last character of a text, and before the first.
  static constexpr Symbol kEdge = 0;

  struct Step {
    Symbol symbol;
    std::uint8_t length;  // in bytes
  };
  Step at(std::string_view text, std::size_t start) const;
  Step before(std::string_view text, std::size_t end) const;
  // Whether the place splits a character.
  bool splits(std::string_view text, std::size_t at) const;
  static constexpr Symbol kInvalid = 1;  // a byte that belongs to no character
  // Of an ASCII character, or of a byte if nothing around it matters.
  Symbol of_byte(unsigned char byte) const { return low_[byte]; }

  // Which symbols lie in a set that was given at the start.
  std::vector<bool> symbols_of(const CharacterSet& set) const;

  // Sides as they look from the text before a symbol, and from the text behind it. Only
  // within a character do they differ.
  struct Sides {
    std::uint8_t from_before, from_behind;
  };
  Sides sides(Symbol symbol) const { return sides_[symbol]; }

 private:
  Symbol symbol(char32_t code) const;
  Step byte(std::string_view text, std::size_t start) const;

  bool of_bytes_, with_words_;
  std::vector<char32_t> starts_;  // of ranges of equal characters
  std::vector<Symbol> symbols_;   // of those ranges
  std::vector<Symbol> low_;       // of the first characters, for speed
  std::vector<Sides> sides_;
};

}  // namespace brask::search
