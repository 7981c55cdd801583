// Trimming white space.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Without the white space of any script at both ends.
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);

// Whether there is nothing but white space.
inline bool is_blank(std::string_view text) { return trim_start(text).empty(); }

// The words of the text, each one blank from the next.
std::string one_line(std::string_view text);

}  // namespace brask
