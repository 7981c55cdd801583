// Where the line around a place in a text begins and ends.
#pragma once

#include <cstddef>
#include <string_view>

namespace brask::search {

inline std::size_t start_of_line(std::string_view text, std::size_t at) {
  const std::size_t feed = at == 0 ? text.npos : text.rfind('\n', at - 1);
  return feed == text.npos ? 0 : feed + 1;
}

// Behind its line feed, or at the end of the text.
inline std::size_t end_of_line(std::string_view text, std::size_t at) {
  const std::size_t feed = text.find('\n', at);
  return feed == text.npos ? text.size() : feed + 1;
}

}  // namespace brask::search
