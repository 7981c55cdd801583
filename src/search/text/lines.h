// The lines of a text: where they begin and end, and how many there are.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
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

inline std::uint64_t count_line_feeds(std::string_view text) {
  // Compilers turn steps of a fixed length into vector code.
  constexpr std::size_t kStep = 128;
  std::uint64_t count = 0;
  for (; text.size() >= kStep; text.remove_prefix(kStep)) {
    std::uint8_t in_step = 0;
    for (std::size_t i = 0; i < kStep; ++i) in_step += text[i] == '\n';
    count += in_step;
  }
  return count + static_cast<std::uint64_t>(std::ranges::count(text, '\n'));
}

}  // namespace brask::search
