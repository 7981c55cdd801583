/*
 * Trims white space of any script by comparing the bytes of UTF-8 text with a table, without
 * decoding. The trimming functions return views into the text they are given, which has to outlive
 * them. Only one_line builds a new string, by cutting off one word after another.
 */
#include "base/text/trim.h"

#include <algorithm>
#include <array>

namespace brask {

namespace {

using namespace std::string_view_literals;

// Every character that Unicode calls white space.
constexpr std::array kWhiteSpace = {
    " "sv,      "\t"sv,     "\n"sv,     "\v"sv,     "\f"sv,     "\r"sv,     "\u0085"sv,
    "\u00A0"sv, "\u1680"sv, "\u2000"sv, "\u2001"sv, "\u2002"sv, "\u2003"sv, "\u2004"sv,
    "\u2005"sv, "\u2006"sv, "\u2007"sv, "\u2008"sv, "\u2009"sv, "\u200A"sv, "\u2028"sv,
    "\u2029"sv, "\u202F"sv, "\u205F"sv, "\u3000"sv,
};

// The size of the white space with which a text starts, if it does.
std::size_t first_space(std::string_view text) {
  // A shortcut for visible ASCII, with which no entry of the table begins.
  if (!text.empty() && text[0] > ' ' && text[0] <= '~') return 0;
  const auto space =
      std::ranges::find_if(kWhiteSpace, [&](auto it) { return text.starts_with(it); });
  return space == kWhiteSpace.end() ? 0 : space->size();
}

}  // namespace

std::string_view trim_start(std::string_view text) {
  while (const std::size_t space = first_space(text)) text.remove_prefix(space);
  return text;
}

std::string_view trim_end(std::string_view text) {
  for (;;) {
    const auto space =
        std::ranges::find_if(kWhiteSpace, [&](auto it) { return text.ends_with(it); });
    if (space == kWhiteSpace.end()) return text;
    text.remove_suffix(space->size());
  }
}

std::string_view trim(std::string_view text) { return trim_start(trim_end(text)); }

std::string one_line(std::string_view text) {
  std::string words;
  for (text = trim_start(text); !text.empty(); text = trim_start(text)) {
    // The text starts with no white space here, so each round takes at least one byte. Stepping by
    // bytes can't match inside a valid character, as no entry begins with a continuation byte.
    std::size_t end = 0;
    while (end < text.size() && first_space(text.substr(end)) == 0) ++end;
    if (!words.empty()) words += ' ';
    words += text.substr(0, end);
    text.remove_prefix(end);
  }
  return words;
}

}  // namespace brask
