// sanitize_identifier: a name for the file of something that has an id, whatever is in that id.
#pragma once

#include <string>
#include <string_view>

#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace brask {

// With "_" for all but letters, digits and these signs of ASCII. So two texts may get the same
// name.
inline std::string plain_name(std::string_view text, std::string_view signs) {
  std::string name;
  for (const char32_t character : characters_of(text)) {
    const char c = character < 0x80 ? static_cast<char>(character) : ' ';
    name += is_letter_or_digit(c) || signs.find(c) != signs.npos ? c : '_';
  }
  return name;
}

// The same of the first 64 characters, with "-" as a sign.
inline std::string sanitize_identifier(std::string_view id) {
  return plain_name(first_characters(id, 64), "-");
}

}  // namespace brask
