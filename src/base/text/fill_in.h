// fill_in: texts with values in them.
#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

namespace brask {

// The text with the next value in the place of each "{}": texts and whole numbers.
// There are as many values as places.
std::string fill_in(std::string_view text, const auto&... values) {
  std::string filled;
  const auto put = [&](const auto& value) {
    const std::size_t place = text.find("{}");
    filled += text.substr(0, place);
    text.remove_prefix(place + 2);
    if constexpr (std::integral<std::remove_cvref_t<decltype(value)>>) {
      filled += std::to_string(value);
    } else {
      filled += value;
    }
  };
  (put(values), ...);
  return filled.append(text);
}

// With zeros before it, if it is shorter than that.
inline std::string padded(std::uint64_t number, std::size_t width, int base = 10) {
  char digits[64];
  const auto end = std::to_chars(digits, digits + sizeof digits, number, base).ptr;
  const auto length = static_cast<std::size_t>(end - digits);
  return std::string(width > length ? width - length : 0, '0').append(digits, end);
}

}  // namespace brask
