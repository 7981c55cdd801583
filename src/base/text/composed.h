// composed: makes texts equal that look alike. "ä" is one character where somebody has typed it,
// and "a" with a mark behind it in names that come from a Mac.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// What isn't UTF-8 stays as it is.
std::string composed(std::string_view text);

// The name of a file as people are told it, whatever its bytes are on the disk.
std::string shown_name(std::string_view name);

// Without upper and lower case as well, for searches.
std::string folded(std::string_view text);

}  // namespace brask
