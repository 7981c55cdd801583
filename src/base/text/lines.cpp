/*
 * Cuts texts into views of the caller's memory, which must outlive them; no characters are copied.
 */
#include "base/text/lines.h"

#include <algorithm>

namespace brask {

std::vector<std::string_view> split_lines(std::string_view text) {
  std::vector<std::string_view> lines;
  lines.reserve(std::ranges::count(text, '\n') + 1);
  while (!text.empty()) {
    const std::size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    // Only a carriage return before a line feed belongs to the line end: a last line "a\r" without
    // a line feed keeps it.
    if (end != text.npos && line.ends_with('\r')) line.remove_suffix(1);
    lines.push_back(line);
    text = end == text.npos ? "" : text.substr(end + 1);
  }
  return lines;
}

std::string_view take_until(char separator, std::string_view& text) {
  const std::size_t end = text.find(separator);
  const std::string_view taken = text.substr(0, end);
  // Without a separator all was taken, and the text becomes empty.
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  return taken;
}

}  // namespace brask
