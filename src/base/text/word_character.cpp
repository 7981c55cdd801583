#include "base/text/word_character.h"

#include <utf8proc.h>

#include <algorithm>
#include <utility>

namespace brask {

bool is_in_word(char32_t c) {
  // It only says whether a sign before it is an emoji.
  const bool is_variation_selector = c >= 0xFE00 && c <= 0xFE0F;
  const auto category = utf8proc_category(static_cast<utf8proc_int32_t>(c));
  // Letters, marks and numbers stand there side by side.
  return !is_variation_selector && category >= UTF8PROC_CATEGORY_LU &&
         category <= UTF8PROC_CATEGORY_NO;
}

bool is_cjk(char32_t c) {
  constexpr std::pair<char32_t, char32_t> kRanges[] = {{0x3040, 0x30FF}, {0x3400, 0x4DBF},
                                                       {0x4E00, 0x9FFF}, {0xAC00, 0xD7AF},
                                                       {0xF900, 0xFAFF}, {0x20000, 0x2A6DF}};
  return std::ranges::any_of(
      kRanges, [c](const auto& range) { return range.first <= c && c <= range.second; });
}

}  // namespace brask
