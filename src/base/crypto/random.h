// Random bytes and ids that nobody can guess.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <span>
#include <string>

namespace brask {

// From the operating system. Throws std::system_error when it has none.
void fill_random(std::span<std::byte> bytes);

template <class T>
requires std::is_trivially_copyable_v<T> T random_value() {
  std::array<std::byte, sizeof(T)> bytes;
  fill_random(bytes);
  return std::bit_cast<T>(bytes);
}

// "3f2c8a4e-…": a version 4 UUID in lower case.
std::string new_uuid();
// The same without hyphens.
std::string new_hex_id();

}  // namespace brask
