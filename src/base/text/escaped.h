// escaped: a text for a language in which some characters mean more than themselves.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// With a backslash before each of the signs.
inline std::string escaped(std::string_view text, std::string_view signs) {
  std::string plain;
  for (const char c : text) {
    if (signs.find(c) != signs.npos) plain += '\\';
    plain += c;
  }
  return plain;
}

}  // namespace brask
