/*
 * Leaves pure ASCII to to_lower and maps other texts character by character with utf8proc, one for
 * one, though a character's length in bytes may change.
 */
#include "base/text/lower_case.h"

#include <utf8proc.h>

#include "base/text/ascii.h"
#include "base/text/utf8.h"

namespace brask {

std::string lower_case(std::string_view text) {
  const auto is_ascii = [](char c) { return static_cast<unsigned char>(c) < 0x80; };
  if (std::ranges::all_of(text, is_ascii)) return to_lower(text);
  std::string lower;
  lower.reserve(text.size());
  for (const char32_t c : characters_of(text)) {
    append_utf8(lower, static_cast<char32_t>(utf8proc_tolower(static_cast<utf8proc_int32_t>(c))));
  }
  return lower;
}

}  // namespace brask
