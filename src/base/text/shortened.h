// shortened: the beginning of a text that may be long.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

// At most that many characters, with a mark behind them when there were more. The text has to be
// valid.
inline std::string shortened(std::string_view text, std::size_t characters,
                             std::string_view mark = "…") {
  const std::string_view beginning = first_characters(text, characters);
  std::string shown(beginning);
  if (beginning.size() < text.size()) shown += mark;
  return shown;
}

// The same without white space around it, also before the mark.
inline std::string excerpt(std::string_view text, std::size_t characters) {
  text = trim(text);
  const std::string_view beginning = first_characters(text, characters);
  std::string shown(trim_end(beginning));
  if (beginning.size() < text.size()) shown += "…";
  return shown;
}

}  // namespace brask
