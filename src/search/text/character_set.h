// CharacterSet: characters (or bytes) that a pattern accepts at one place, as ranges.
#pragma once

#include <compare>
#include <optional>
#include <string_view>
#include <vector>

namespace brask::search {

class CharacterSet {
 public:
  struct Range {
    char32_t first, last;
    auto operator<=>(const Range&) const = default;
  };
  static constexpr char32_t kLastCharacter = 0x10FFFF;

  CharacterSet() = default;
  CharacterSet(std::initializer_list<Range> ranges);
  explicit CharacterSet(std::vector<Range> ranges);

  // In ascending order; they neither touch nor overlap.
  const std::vector<Range>& ranges() const { return ranges_; }
  bool empty() const { return ranges_.empty(); }
  bool contains(char32_t character) const;

  void add(const CharacterSet& other);
  void remove(const CharacterSet& other);
  void keep_only(const CharacterSet& other);
  // `last` is the highest that there is: kLastCharacter, or 0xFF for bytes.
  CharacterSet all_others(char32_t last = kLastCharacter) const;

  // Adds every letter that differs from one of the set only in case.
  void add_other_cases();
  void add_other_ascii_cases();

  bool operator==(const CharacterSet&) const = default;

 private:
  void put_in_order();

  std::vector<Range> ranges_;
};

// What Unicode calls \w, \d and \s.
const CharacterSet& word_characters();
const CharacterSet& digits();
const CharacterSet& white_space();

// A general category, a script or another property by its long or short name, as
// between the braces of \p{...}: "Lu", "greek", "script=Greek", "White_Space".
std::optional<CharacterSet> unicode_property(std::string_view name);

}  // namespace brask::search
