// contains_any: whether one of several words stands in a text.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace brask {

// Also as a part of another word.
constexpr bool contains_any(std::string_view text, const auto& words) {
  return std::ranges::any_of(words,
                             [&](std::string_view word) { return text.find(word) != text.npos; });
}
constexpr bool contains_any(std::string_view text, std::initializer_list<std::string_view> words) {
  return contains_any<std::initializer_list<std::string_view>>(text, words);
}

}  // namespace brask
