// percent_encoded: a text as a part of a URL.
#pragma once

#include <string>
#include <string_view>

#include "base/text/ascii.h"

namespace brask {

// All bytes for which `keeps` is false become "%2F" and the like.
std::string percent_encoded(std::string_view text, auto keeps) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string encoded;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (keeps(c)) {
      encoded += c;
    } else {
      encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return encoded;
}

// Of one name or value: letters, digits, "-", ".", "_" and "~" stay.
inline std::string percent_encoded(std::string_view text) {
  return percent_encoded(text, [](char c) {
    const char lower = to_lower(c);
    return (lower >= 'a' && lower <= 'z') || (c >= '0' && c <= '9') ||
           std::string_view("-._~").find(c) != std::string_view::npos;
  });
}

}  // namespace brask
