// What kind of character of ASCII one is. All others are none of these.
#pragma once

#include <algorithm>
#include <string_view>

namespace brask {

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool is_letter_or_digit(char c) { return is_letter(c) || is_digit(c); }

// Whether there is nothing but letters, digits and these signs in the text.
constexpr bool is_plain_word(std::string_view text, std::string_view signs) {
  return std::ranges::all_of(
      text, [&](char c) { return is_letter_or_digit(c) || signs.find(c) != signs.npos; });
}

}  // namespace brask
