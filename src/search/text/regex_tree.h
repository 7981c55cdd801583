// RegexTree: a parsed regular expression, for the matcher and for whoever wants to know
// what a matching text must contain.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "search/text/character_set.h"

namespace brask::search {

// What has to hold at a place between two characters. "ascii" ones know only the words
// of ASCII.
enum class Look {
  text_start,
  text_end,
  line_start,
  line_end,
  word_boundary,
  no_word_boundary,
  ascii_word_boundary,
  no_ascii_word_boundary,
  no_word_before,
  no_word_after,
};

// One node with all that is below it.
struct RegexTree {
  enum class Kind {
    empty,     // matches the empty text
    literal,   // `text`
    set,       // one character of `set`, or one byte if `of_bytes`
    look,      // `look` holds here
    repeat,    // parts[0], `min` to `max` times
    group,     // parts[0], in capturing parentheses
    sequence,  // all parts, one after the other
    choice,    // one of the parts; the first that leads to a match wins
  };
  static constexpr std::uint32_t kNoLimit = UINT32_MAX;

  Kind kind = Kind::empty;
  std::string text;  // bytes, which need not be UTF-8; neighbours are joined
  CharacterSet set;
  bool of_bytes = false;
  Look look = Look::text_start;
  std::uint32_t min = 0, max = kNoLimit;
  bool greedy = true;
  std::vector<RegexTree> parts;

  static RegexTree of_text(std::string text);
  static RegexTree of_set(CharacterSet set, bool of_bytes = false);
  static RegexTree of_look(Look look);
  // Without needless layers: one part stands for itself, none is empty.
  static RegexTree of_sequence(std::vector<RegexTree> parts);
  static RegexTree of_choice(std::vector<RegexTree> parts);
};

// The only text that a tree matches, if it is nothing but literals and groups of them.
std::optional<std::string> plain_text(const RegexTree& tree);

// Whether some match may hold this ASCII character, and whether every match does.
bool can_match(const RegexTree& tree, char character);
bool must_match(const RegexTree& tree, char character);

}  // namespace brask::search
