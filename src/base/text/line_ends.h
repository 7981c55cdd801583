// A text whose lines end in one way.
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

// Each line feed gets a carriage return before it, unless it has one.
inline std::string with_carriage_returns(std::string_view text) {
  std::string all;
  for (const char it : text) {
    if (it == '\n' && !all.ends_with('\r')) all += '\r';
    all += it;
  }
  return all;
}

}  // namespace brask
