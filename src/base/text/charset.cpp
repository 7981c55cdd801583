#include "base/text/charset.h"

#include <iconv.h>

#include <array>
#include <cerrno>

#include "base/text/utf8.h"

namespace brask {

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
