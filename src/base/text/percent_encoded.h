// percent_encoded: a text as a part of a URL.
#pragma once

#include <string>
#include <string_view>

#include "base/text/ascii.h"

namespace brask {

// Of one name or value: all but letters, digits, "-", ".", "_" and "~" becomes "%2F" and the like.
inline std::string percent_encoded(std::string_view text) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string encoded;
  for (const char c : text) {
    const char lower = to_lower(c);
    const auto byte = static_cast<unsigned char>(c);
    if ((lower >= 'a' && lower <= 'z') || (c >= '0' && c <= '9') ||
        std::string_view("-._~").find(c) != std::string_view::npos) {
      encoded += c;
    } else {
      encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return encoded;
}

}  // namespace brask
