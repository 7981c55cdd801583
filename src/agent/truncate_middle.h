// truncate_middle: long texts for the model, of which the beginning and the end matter most.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace brask {

// Keeps that many characters, half of them from the end, and says between them how many are
// missing, and in which file the whole text is, if there is one. 0 keeps all of it. With `omitted`
// the middle lacked so many characters already.
std::string truncate_middle(std::string_view text, std::size_t characters,
                            std::string_view full_output = "", std::size_t omitted = 0);

// The same with the beginning and the end at whole lines, where that costs little, and more
// of the end. Where something is missing already, and that whole text was named or none, one remark
// tells all that is missing since.
std::string truncate_middle_smart(std::string_view text, std::size_t characters,
                                  std::string_view full_output = "");

}  // namespace brask
