// What characters of any script are. base/text/letters.h is about those of ASCII alone.
#pragma once

namespace brask {

// Whether words are made of it: a letter, a digit, or a mark on one.
bool is_in_word(char32_t character);

// Whether it is Chinese, Japanese or Korean.
bool is_cjk(char32_t character);

}  // namespace brask
