// CRC-32 as in Ethernet, gzip and zlib.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace brask::search {

// kCrc32[n][b] is what byte b followed by n zero bytes does to the register.
inline constexpr auto kCrc32 = [] {
  std::array<std::array<std::uint32_t, 256>, 8> tables{};
  for (std::uint32_t byte = 0; byte < 256; ++byte) {
    std::uint32_t value = byte;
    for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
    tables[0][byte] = value;
  }
  for (std::size_t zeros = 1; zeros < tables.size(); ++zeros) {
    for (std::size_t byte = 0; byte < 256; ++byte) {
      const std::uint32_t before = tables[zeros - 1][byte];
      tables[zeros][byte] = before >> 8 ^ tables[0][before & 0xFF];
    }
  }
  return tables;
}();

// The register after one more byte. It starts as ~0, and its complement is the sum.
constexpr std::uint32_t crc32_step(std::uint32_t state, char byte) {
  return state >> 8 ^ kCrc32[0][(state ^ static_cast<unsigned char>(byte)) & 0xFF];
}

constexpr std::uint32_t crc32(std::string_view bytes) {
  std::uint32_t state = ~0u;
  const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(bytes[at]); };
  for (; bytes.size() >= 8; bytes.remove_prefix(8)) {
    state = kCrc32[7][(state ^ byte(0)) & 0xFF] ^ kCrc32[6][(state >> 8 ^ byte(1)) & 0xFF] ^
            kCrc32[5][(state >> 16 ^ byte(2)) & 0xFF] ^ kCrc32[4][state >> 24 ^ byte(3)] ^
            kCrc32[3][byte(4)] ^ kCrc32[2][byte(5)] ^ kCrc32[1][byte(6)] ^ kCrc32[0][byte(7)];
  }
  for (const char last : bytes) state = crc32_step(state, last);
  return ~state;
}
static_assert(crc32("123456789") == 0xCBF43926);

}  // namespace brask::search
