// Patterns in which "*" stands for any text and "?" for one character.
#pragma once

#include <string_view>

namespace brask {

// Whether a pattern fits the whole text. Small and capital letters of ASCII may be the same.
bool matches_wildcard(std::string_view pattern, std::string_view text, bool ignore_case = false);

}  // namespace brask
