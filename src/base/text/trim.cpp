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

// With the first byte of a character: whether it can be white space.
constexpr bool may_be_space(char first) {
  const auto byte = static_cast<unsigned char>(first);
  return byte <= ' ' || byte == 0xC2 || (byte >= 0xE1 && byte <= 0xE3);
}

}  // namespace

std::string_view trim_start(std::string_view text) {
  for (;;) {
    const auto space =
        std::ranges::find_if(kWhiteSpace, [&](auto it) { return text.starts_with(it); });
    if (space == kWhiteSpace.end()) return text;
    text.remove_prefix(space->size());
  }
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

std::string single_spaced(std::string_view text) {
  text = trim(text);
  std::string spaced;
  spaced.reserve(text.size());
  while (!text.empty()) {
    if (may_be_space(text.front())) {
      const std::string_view rest = trim_start(text);
      if (rest.size() < text.size()) {
        spaced += ' ';
        text = rest;
        continue;
      }
    }
    spaced += text.front();
    text.remove_prefix(1);
  }
  return spaced;
}

}  // namespace brask
