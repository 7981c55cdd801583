// Numbers in texts.
#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

namespace brask {

// The whole text as a number: digits, after a plus or, for signed types, a minus if
// one likes; floating-point numbers in any usual form, and without a base. Nothing when it is
// anything else or doesn't fit.
template <class T>
requires std::is_arithmetic_v<T> std::optional<T> parse_number(std::string_view text,
                                                               int base = 10) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  T number{};
  const char* const last = text.data() + text.size();
  std::from_chars_result read{};
  if constexpr (std::floating_point<T>) {
    read = std::from_chars(text.data(), last, number);
  } else {
    read = std::from_chars(text.data(), last, number, base);
  }
  if (read.ec != std::errc() || read.ptr != last) return std::nullopt;
  return number;
}

// "1,234,567"
inline std::string in_thousands(std::uint64_t number) {
  std::string text = std::to_string(number);
  for (std::size_t at = text.size(); at > 3;) text.insert(at -= 3, ",");
  return text;
}

}  // namespace brask
