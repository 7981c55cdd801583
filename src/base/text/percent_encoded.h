// percent_encoded: a text as a part of a URL.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/text/letters.h"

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
  return percent_encoded(text, [](char c) { return is_plain_word({&c, 1}, "-._~"); });
}

// Of an absolute path: "file:///a%20b". A slash at its end stays.
inline std::string file_url(const std::filesystem::path& path) {
  std::string url = "file://";
  for (const std::filesystem::path& name : path.relative_path()) {
    url += "/" + percent_encoded(name.native());
  }
  return url;
}

}  // namespace brask
