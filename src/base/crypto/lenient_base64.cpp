/*
 * Reads base64 in both alphabets, with or without padding and with white space between. A table
 * sorts each byte into value, padding, space or invalid; values are gathered in fours, and each
 * group gives up to three bytes.
 */
#include "base/crypto/lenient_base64.h"

#include <array>
#include <cstdint>

#include "base/failure.h"

namespace brask {

namespace {

// All above 63, so a comparison with 64 tells values from marks.
constexpr std::uint8_t kInvalid = 255, kPadding = 254, kSpace = 253;

constexpr std::array<std::uint8_t, 256> kValues = [] {
  std::array<std::uint8_t, 256> values;
  values.fill(kInvalid);
  constexpr std::string_view kDigits =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  for (std::uint8_t value = 0; value < 64; ++value) {
    values[static_cast<unsigned char>(kDigits[value])] = value;
  }
  values['-'] = 62;
  values['_'] = 63;
  values['='] = kPadding;
  for (const char c : {' ', '\t', '\n', '\f', '\r'}) values[static_cast<unsigned char>(c)] = kSpace;
  return values;
}();

}  // namespace

std::string from_lenient_base64(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3 + 3);
  std::array<std::uint8_t, 4> group{};
  std::size_t count = 0, length = 0;
  const auto finish = [&] {
    // Bits left over are dropped unseen. The count matters because the group still holds values
    // from the one before.
    if (group[0] >= 64 || group[1] >= 64) throw Failure("Invalid base64 character");
    bytes += static_cast<char>(group[0] << 2 | group[1] >> 4);
    if (count > 2 && group[2] < 64) {
      bytes += static_cast<char>(group[1] << 4 | group[2] >> 2);
      if (count > 3 && group[3] < 64) bytes += static_cast<char>(group[2] << 6 | group[3]);
    }
    count = 0;
  };
  for (const char c : text) length += kValues[static_cast<unsigned char>(c)] != kSpace;
  // Padding counts here, spaces don't. A single character over has six bits, too few for a byte.
  if (length % 4 == 1) throw Failure("Invalid base64 length");
  for (const char c : text) {
    const std::uint8_t value = kValues[static_cast<unsigned char>(c)];
    if (value == kSpace) continue;
    if (value == kInvalid) throw Failure("Invalid base64 character");
    group[count++] = value;
    if (count == 4) finish();
  }
  if (count > 0) finish();
  return bytes;
}

}  // namespace brask
