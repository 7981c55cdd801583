#include "base/text/charset.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "base/text/utf8.h"

namespace brask {

namespace {

// Common Chinese characters begin with a byte that stands for a sign or a capital letter in the
// West, have a second one, and seldom stand alone.
bool is_rather_chinese(std::string_view text) {
  const auto byte = [&](std::size_t at) {
    return at < text.size() ? static_cast<unsigned char>(text[at]) : 0;
  };
  std::size_t chinese = 0, western = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (byte(at) < 0x80) continue;
    const bool is_common = byte(at) > 0xA0 && byte(at) < 0xD8;
    std::size_t characters = 0;
    for (; byte(at) >= 0x80 && byte(at + 1) >= 0x40; at += 2) ++characters;
    ++(is_common && characters > 1 ? chinese : western);
  }
  return chinese > western;
}

// The commonest characters of Big5 look like kana, Greek and Cyrillic letters in GB2312.
bool is_simplified(std::string_view text) {
  std::size_t ideographs = 0, letters = 0;
  for (const char32_t c : characters_of(text)) {
    ideographs += c >= 0x4E00 && c <= 0x9FFF;
    letters += (c >= 0x370 && c <= 0x4FF) || (c >= 0x3040 && c <= 0x312F);
  }
  return ideographs > letters;
}

}  // namespace

std::optional<std::string> from_chinese(std::string_view bytes) {
  const auto whole = [&](const char* charset) -> std::optional<std::string> {
    auto text = to_utf8(bytes, charset);
    return text.find("\uFFFD") == text.npos ? std::optional(std::move(text)) : std::nullopt;
  };
  const auto simplified = whole("GB2312");
  if (simplified && is_simplified(*simplified)) return simplified;
  const auto traditional = whole("BIG5");
  return traditional ? traditional : whole("GB18030");
}

std::optional<std::string> legible(std::string_view file) {
  if (is_utf8(file)) return std::string(file);
  if (file.starts_with("\xFF\xFE") || file.starts_with("\xFE\xFF")) return to_utf8(file, "UTF-16");
  const auto is_in_no_text = [](char c) {
    return c >= 0 && c < ' ' &&
           std::string_view("\t\n\r\f\v\x1B").find(c) == std::string_view::npos;
  };
  if (std::ranges::any_of(file, is_in_no_text)) return std::nullopt;
  const auto chinese = is_rather_chinese(file) ? from_chinese(file) : std::nullopt;
  return chinese ? chinese : to_utf8(file, "WINDOWS-1252");
}

std::string to_utf8(std::string_view bytes, const std::string& charset) {
  if (charset.empty() || is_utf8(bytes)) return to_utf8(bytes);
  const iconv_t converter = ::iconv_open("UTF-8", charset.c_str());
  if (converter == reinterpret_cast<iconv_t>(-1)) return to_utf8(bytes);
  std::string converted;
  std::string rest(bytes);  // iconv() wants to be able to write
  char* in = rest.data();
  std::size_t left = rest.size();
  std::array<char, 64 * 1024> buffer;
  while (left > 0) {
    char* out = buffer.data();
    std::size_t room = buffer.size();
    const std::size_t result = ::iconv(converter, &in, &left, &out, &room);
    converted.append(buffer.data(), buffer.size() - room);
    if (result != static_cast<std::size_t>(-1) || errno == E2BIG) continue;
    converted += "\uFFFD";  // no character there
    ++in;
    --left;
  }
  ::iconv_close(converter);
  return converted;
}

}  // namespace brask
