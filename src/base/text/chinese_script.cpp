#include "base/text/chinese_script.h"

#include <iconv.h>

#include <array>
#include <string>

#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// How many of the characters an encoding doesn't have.
std::size_t count_missing(std::u32string_view characters, const char* encoding) {
  const iconv_t converter = ::iconv_open(encoding, "UTF-8");
  if (converter == reinterpret_cast<iconv_t>(-1)) return 0;
  std::size_t missing = 0;
  for (const char32_t character : characters) {
    std::string text;
    append_utf8(text, character);
    std::array<char, 8> encoded;
    char *in = text.data(), *out = encoded.data();
    std::size_t left = text.size(), room = encoded.size();
    if (::iconv(converter, &in, &left, &out, &room) == static_cast<std::size_t>(-1)) ++missing;
  }
  ::iconv_close(converter);
  return missing;
}

}  // namespace

std::optional<ChineseScript> chinese_script(std::string_view text) {
  constexpr std::size_t kLettersForOne = 4;  // it says about as much as a short word
  std::u32string ideographs;
  std::size_t letters = 0;
  for (const char32_t c : characters_of(first_characters(text, 512))) {
    const bool is_japanese_or_korean = (c >= 0x3040 && c <= 0x30FF) || (c >= 0xAC00 && c <= 0xD7AF);
    if (is_japanese_or_korean) return std::nullopt;
    if (c >= 0x4E00 && c <= 0x9FFF) ideographs += c;
    letters += c < 0x80 && is_letter(static_cast<char>(c));
  }
  if (ideographs.empty() || ideographs.size() * kLettersForOne < letters) return std::nullopt;
  // These were made for one of them each.
  const bool is_traditional =
      count_missing(ideographs, "GB2312") > count_missing(ideographs, "BIG5");
  return is_traditional ? ChineseScript::traditional : ChineseScript::simplified;
}

}  // namespace brask
