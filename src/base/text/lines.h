// Texts as lines, and piece by piece.
#pragma once

#include <string_view>
#include <vector>

namespace brask {

// Without their line ends, which are line feeds, also behind a carriage return. A line
// feed at the end of the text starts no further line.
std::vector<std::string_view> split_lines(std::string_view text);

// Takes what is before the separator, and the separator, from the beginning of a text.
std::string_view take_until(char separator, std::string_view& text);

}  // namespace brask
