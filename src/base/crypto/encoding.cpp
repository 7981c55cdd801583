/*
 * Turns bytes into hexadecimal or base64 and back. Base64 goes through groups of 24 bits, three
 * bytes against four characters, and the readers refuse what the writers would not give. The
 * variant for URLs has no coding of its own: it swaps two characters and the padding, and leaves
 * the rest, including the strict checks, to the standard one.
 */
#include "base/crypto/encoding.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace brask {

namespace {

constexpr std::string_view kBase64 =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// What each character stands for, or -1.
constexpr auto kDigits = [] {
  // One place for each value of a byte, so a lookup by unsigned char needs no check of the range.
  std::array<std::int8_t, 256> digits;
  digits.fill(-1);
  for (std::size_t i = 0; i < kBase64.size(); ++i) {
    digits[static_cast<unsigned char>(kBase64[i])] = static_cast<std::int8_t>(i);
  }
  return digits;
}();

}  // namespace

std::string to_hex(std::string_view bytes) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string hex;
  hex.reserve(bytes.size() * 2);
  for (const char byte : bytes) {
    // Without the cast, a byte from 0x80 on could be negative and give a negative index. The mask
    // in the next line takes care of that by itself.
    hex += kDigits[static_cast<unsigned char>(byte) >> 4];
    hex += kDigits[byte & 15];
  }
  return hex;
}

std::optional<std::string> from_hex(std::string_view text) {
  const auto digit = [](char c) {
    if (c >= '0' && c <= '9') return c - '0';
    // Makes capitals small. The digits are tested before, since this bit would also turn the byte
    // 0x10 into a 0.
    const char lower = static_cast<char>(c | 0x20);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
  };
  if (text.size() % 2 != 0) return std::nullopt;
  std::string bytes;
  bytes.reserve(text.size() / 2);
  for (; !text.empty(); text.remove_prefix(2)) {
    const int high = digit(text[0]), low = digit(text[1]);
    if (high < 0 || low < 0) return std::nullopt;
    bytes += static_cast<char>(high << 4 | low);
  }
  return bytes;
}

std::string to_base64(std::string_view bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (std::size_t at = 0; at < bytes.size(); at += 3) {
    const std::string_view three = bytes.substr(at, 3);
    std::uint32_t bits = 0;
    for (std::size_t i = 0; i < 3; ++i) {
      // Missing bytes count as zero. For "f" the bits are 0x660000, which gives 25 and 32, so
      // "Zg"; one byte fills two characters, and the other two places become "=".
      bits = bits << 8 | (i < three.size() ? static_cast<unsigned char>(three[i]) : 0u);
    }
    for (std::size_t i = 0; i < 4; ++i) {
      text += i <= three.size() ? kBase64[bits >> (18 - 6 * i) & 63] : '=';
    }
  }
  return text;
}

std::optional<std::string> from_base64(std::string_view text) {
  if (text.size() % 4 != 0) return std::nullopt;
  // Two at most: a third stays in the text and is refused as no digit.
  for (int padding = 0; padding < 2 && text.ends_with('='); ++padding) text.remove_suffix(1);
  // Exact without the padding: two characters left over give one byte, three give two.
  std::string bytes(text.size() * 3 / 4, '\0');
  char* to = bytes.data();
  const auto digit = [](char c) -> std::int32_t { return kDigits[static_cast<unsigned char>(c)]; };
  for (; text.size() >= 4; text.remove_prefix(4)) {
    // A -1 stays negative when shifted, and one negative part makes the whole negative, so one
    // test covers four characters.
    const std::int32_t four =
        digit(text[0]) << 18 | digit(text[1]) << 12 | digit(text[2]) << 6 | digit(text[3]);
    if (four < 0) return std::nullopt;
    *to++ = static_cast<char>(four >> 16);
    *to++ = static_cast<char>(four >> 8);
    *to++ = static_cast<char>(four);
  }
  std::uint32_t bits = 0;
  int unused = 0;  // how many of the last bits are in no byte yet
  for (const char c : text) {
    if (digit(c) < 0) return std::nullopt;
    bits = bits << 6 | static_cast<std::uint32_t>(digit(c));
    unused += 6;
    if (unused < 8) continue;
    unused -= 8;
    *to++ = static_cast<char>(bits >> unused & 0xFF);
  }
  // For "Zh==" four bits are left, 0001, and the text is refused; "Zg==" leaves 0000.
  if (bits & ((1u << unused) - 1)) return std::nullopt;
  return bytes;
}

std::string to_base64url(std::string_view bytes) {
  std::string text = to_base64(bytes);
  while (text.ends_with('=')) text.pop_back();
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  return text;
}

std::optional<std::string> from_base64url(std::string_view text) {
  // Has to come before the replacing, after which a + from the text would look like a former -.
  if (text.find_first_of("+/=") != text.npos) return std::nullopt;
  std::string standard(text);
  std::ranges::replace(standard, '-', '+');
  std::ranges::replace(standard, '_', '/');
  // One character over gets three =, which from_base64() refuses.
  standard.append((4 - text.size() % 4) % 4, '=');
  return from_base64(standard);
}

}  // namespace brask
