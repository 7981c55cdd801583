// Cutting a text to a size without leaving half a character.
#pragma once

#include <string_view>

namespace brask {

// As much of the beginning of a UTF-8 text as fits into that many bytes.
constexpr std::string_view first_bytes(std::string_view text, std::size_t most) {
  if (most >= text.size()) return text;
  while (most > 0 && (text[most] & 0xC0) == 0x80) --most;
  return text.substr(0, most);
}

// The same from its end.
constexpr std::string_view last_bytes(std::string_view text, std::size_t most) {
  if (most >= text.size()) return text;
  text.remove_prefix(text.size() - most);
  while (!text.empty() && (text.front() & 0xC0) == 0x80) text.remove_prefix(1);
  return text;
}

}  // namespace brask
