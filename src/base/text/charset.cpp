#include "base/text/charset.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "base/text/utf8.h"

namespace brask {

namespace {

// Chinese characters have two bytes each that ASCII doesn't have. Of the letters that Western
// languages add to ASCII mostly one stands alone.
bool is_rather_chinese(std::string_view text) {
  std::size_t even = 0, odd = 0;
  const auto is_ascii = [](char c) { return c >= 0; };
  for (auto at = text.begin();;) {
    const auto begin = std::find_if_not(at, text.end(), is_ascii);
    if (begin == text.end()) return even > odd;
    at = std::find_if(begin, text.end(), is_ascii);
    ++((at - begin) % 2 == 0 ? even : odd);
  }
}

}  // namespace

std::optional<std::string> legible(std::string_view file) {
  if (is_utf8(file)) return std::string(file);
  if (file.starts_with("\xFF\xFE") || file.starts_with("\xFE\xFF")) return to_utf8(file, "UTF-16");
  const auto is_in_no_text = [](char c) {
    return c >= 0 && c < ' ' &&
           std::string_view("\t\n\r\f\v\x1B").find(c) == std::string_view::npos;
  };
  if (std::ranges::any_of(file, is_in_no_text)) return std::nullopt;
  return to_utf8(file, is_rather_chinese(file) ? "GB18030" : "WINDOWS-1252");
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
