// sanitize_identifier: a name for the file of something that has an id, whatever is in that id.
#pragma once

#include <string>
#include <string_view>

#include "base/text/ascii.h"
#include "base/text/utf8.h"

namespace brask {

// The first 64 characters, with "_" for all but letters, digits, "-" and "_" of ASCII. So two ids
// may get the same name.
inline std::string sanitize_identifier(std::string_view id) {
  std::string name;
  for (const char32_t character : characters_of(first_characters(id, 64))) {
    const char c = character < 0x80 ? static_cast<char>(character) : ' ';
    const char lower = to_lower(c);
    const bool is_plain =
        (lower >= 'a' && lower <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
    name += is_plain ? c : '_';
  }
  return name;
}

}  // namespace brask
