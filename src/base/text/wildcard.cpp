#include "base/text/wildcard.h"

#include "base/text/ascii.h"

namespace brask {

bool matches_wildcard(std::string_view pattern, std::string_view text, bool ignore_case) {
  const auto same = [ignore_case](char a, char b) {
    return a == b || (ignore_case && to_lower(a) == to_lower(b));
  };
  std::size_t at = 0;
  // Behind the last star, and how much of the text it has taken.
  std::size_t star = pattern.npos, taken = 0;
  for (std::size_t i = 0; i < text.size();) {
    const char wanted = at < pattern.size() ? pattern[at] : '\0';
    if (wanted == '*') {
      star = ++at;
      taken = i;
    } else if (wanted == '?') {
      ++at;
      do ++i;
      while (i < text.size() && (text[i] & 0xC0) == 0x80);  // the rest of the character
    } else if (at < pattern.size() && same(wanted, text[i])) {
      ++at;
      ++i;
    } else if (star == pattern.npos) {
      return false;
    } else {
      at = star;
      i = ++taken;
    }
  }
  return pattern.find_first_not_of('*', at) == pattern.npos;
}

}  // namespace brask
