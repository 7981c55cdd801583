// percent_decoded: a part of a URL as the text that it stands for.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/numbers.h"

namespace brask {

// Whatever bytes that gives. A "%" without two digits behind it is one.
inline std::string percent_decoded(std::string_view text) {
  std::string decoded;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const std::string_view digits = text.substr(at + 1, 2);
    const bool is_code = text[at] == '%' && digits.size() == 2 && !digits.starts_with('+');
    const auto code = is_code ? parse_number<std::uint8_t>(digits, 16) : std::nullopt;
    decoded += code ? static_cast<char>(*code) : text[at];
    if (code) at += 2;
  }
  return decoded;
}

}  // namespace brask
