// PatternReader: the characters, escapes and bracketed classes of a regular expression,
// from left to right. parse_regex builds the tree from them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "search/text/character_set.h"
#include "search/text/regex_parser.h"

namespace brask::search {

class PatternReader {
 public:
  PatternReader(std::string_view pattern, RegexFlags flags);

  // They change on the way: the parser sets them.
  RegexFlags flags;

  // Names the place.
  [[noreturn]] void fail(std::string_view what) const;

  bool at_end() const { return at_ == pattern_.size(); }
  char32_t next() const { return peek(0); }
  char32_t after_next() const { return peek(1); }
  bool next_is(char32_t c) const { return next() == c; }
  bool ahead(std::string_view ascii) const;

  char32_t take();
  bool take(char32_t wanted);
  // Blanks and comments, where the flags allow them.
  void skip_space();

  // A character that stands for itself.
  char32_t literal();
  // The number in a counted repetition.
  std::uint32_t count();

  // \d, \w, \s, \p{...} and their opposites; nothing if another escape comes next.
  std::optional<CharacterSet> escaped_set();
  struct Escaped {
    char32_t code;
    bool is_byte;  // beyond ASCII, and no character
  };
  Escaped escaped_character();
  // A whole [...].
  CharacterSet brackets(std::uint32_t depth, std::uint32_t max_depth);

  // 0xFF for bytes.
  char32_t last_character() const { return flags.unicode ? CharacterSet::kLastCharacter : 0xFF; }

 private:
  static constexpr char32_t kEnd = UINT32_MAX;

  char32_t peek(std::size_t ahead) const {
    return at_ + ahead < pattern_.size() ? pattern_[at_ + ahead] : kEnd;
  }
  char32_t hexadecimal(std::size_t digits);
  CharacterSet property();
  std::optional<CharacterSet> named_class();
  CharacterSet range(std::uint32_t depth, std::uint32_t max_depth);
  void fold(CharacterSet& set) const;

  std::u32string pattern_;
  std::size_t at_ = 0;
};

}  // namespace brask::search
