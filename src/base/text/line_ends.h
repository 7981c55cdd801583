// with_line_feeds: a text whose lines end in one way.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Each carriage return becomes a line feed, together with the line feed behind it.
inline std::string with_line_feeds(std::string_view text) {
  std::string plain;
  plain.reserve(text.size());
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '\r' && text.substr(at + 1).starts_with('\n')) continue;
    plain += text[at] == '\r' ? '\n' : text[at];
  }
  return plain;
}

}  // namespace brask
