// fold_case: makes texts equal that differ in upper and lower case only.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Every character becomes its simple case folding, wherever it stands: the fold of a
// part is the same part of the fold of the whole. Characters that a search without
// regard to case takes for each other have one fold. Invalid bytes become U+FFFD.
void fold_case(std::string_view text, std::string& folded);
char32_t fold_case(char32_t character);

}  // namespace brask
