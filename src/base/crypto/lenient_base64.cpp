#include "base/crypto/lenient_base64.h"

#include <cstdint>

#include "base/failure.h"

namespace brask {

namespace {

int value_of(char c) {
  if (c >= 'A' && c <= 'Z') return c - 'A';
  if (c >= 'a' && c <= 'z') return c - 'a' + 26;
  if (c >= '0' && c <= '9') return c - '0' + 52;
  if (c == '+' || c == '-') return 62;
  if (c == '/' || c == '_') return 63;
  throw Failure("Invalid base64 character");
}

}  // namespace

std::string from_lenient_base64(std::string_view text) {
  std::string plain;
  plain.reserve(text.size());
  for (const char c : text) {
    if (std::string_view(" \t\n\f\r").find(c) == std::string_view::npos) plain += c;
  }
  if (plain.size() % 4 == 1) throw Failure("Invalid base64 length");
  std::string bytes;
  bytes.reserve(plain.size() / 4 * 3 + 2);
  for (std::size_t group = 0; group < plain.size(); group += 4) {
    std::uint32_t bits = 0;
    int count = -1;  // of bytes in the group
    bool ended = false;
    for (std::size_t at = 0; at < 4; ++at) {
      const bool missing = group + at >= plain.size() || (at >= 2 && plain[group + at] == '=');
      const int value = missing ? 0 : value_of(plain[group + at]);
      ended = ended || missing;
      bits = bits << 6 | static_cast<std::uint32_t>(value);
      if (!ended) ++count;
    }
    for (int at = 0; at < count; ++at) bytes += static_cast<char>(bits >> (16 - 8 * at) & 0xFF);
  }
  return bytes;
}

}  // namespace brask
