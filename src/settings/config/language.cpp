#include "settings/config/language.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

std::atomic<Language> chosen = Language::simplified_chinese;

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

std::optional<Language> language_named(std::string_view code) {
  using enum Language;
  constexpr std::pair<std::string_view, Language> kCodes[] = {
      {"zh", simplified_chinese},
      {"zh-cn", simplified_chinese},
      {"zh-hans", simplified_chinese},
      {"en", english},
      {"en-us", english},
      {"zh-tw", traditional_chinese},
      {"zh-hk", traditional_chinese},
      {"zh-mo", traditional_chinese},
      {"zh-hant", traditional_chinese},
  };
  std::string wanted = to_lower(trim(code));
  std::ranges::replace(wanted, '_', '-');
  const auto* const found =
      std::ranges::find(kCodes, wanted, [](const auto& it) { return it.first; });
  return found == std::end(kCodes) ? std::nullopt : std::optional(found->second);
}

Language chosen_language(const std::optional<std::string>& code) {
  if (!code) return Language::simplified_chinese;
  const bool is_chinese = to_lower(trim(*code)).starts_with("zh");
  return language_named(*code).value_or(is_chinese ? Language::simplified_chinese
                                                   : Language::english);
}

Language language_of(std::string_view text) {
  constexpr std::size_t kLettersForOne = 4;  // it says about as much as a short word
  std::u32string ideographs;
  std::size_t letters = 0;
  for (const char32_t c : characters_of(first_characters(text, 512))) {
    const bool is_japanese_or_korean = (c >= 0x3040 && c <= 0x30FF) || (c >= 0xAC00 && c <= 0xD7AF);
    if (is_japanese_or_korean) return Language::english;
    if (c >= 0x4E00 && c <= 0x9FFF) ideographs += c;
    letters += c < 0x80 && is_letter(static_cast<char>(c));
  }
  if (ideographs.empty() || ideographs.size() * kLettersForOne < letters) return Language::english;
  // These were made for one of them each.
  const bool is_traditional =
      count_missing(ideographs, "GB2312") > count_missing(ideographs, "BIG5");
  return is_traditional ? Language::traditional_chinese : Language::simplified_chinese;
}

Language user_language() { return chosen; }
void set_user_language(Language language) { chosen = language; }

}  // namespace brask
