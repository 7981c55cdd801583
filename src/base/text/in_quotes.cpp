/*
 * Makes a text valid UTF-8 first and then escapes it byte by byte between two double quotes.
 */
#include "base/text/in_quotes.h"

#include <array>
#include <cstdio>

#include "base/text/utf8.h"

namespace brask {

namespace {

std::string escaped(char c) {
  switch (c) {
    case '"':
    case '\\':
      return {'\\', c};
    case '\0':
      return "\\0";
    case '\t':
      return "\\t";
    case '\n':
      return "\\n";
    case '\r':
      return "\\r";
  }
  const auto code = static_cast<unsigned char>(c);
  // Bytes from 0x80 on belong to longer characters and pass unchanged, so "ä" stays readable.
  if (code >= 0x20 && code != 0x7F) return {c};
  std::array<char, 8> text;
  std::snprintf(text.data(), text.size(), "\\u{%x}", code);
  return text.data();
}

}  // namespace

std::string in_quotes(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : to_utf8(text)) quoted += escaped(c);
  return quoted + '"';
}

}  // namespace brask
