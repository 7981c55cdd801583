// CanonicalBytes: what is signed or authenticated in a room. Each value stands behind its length,
// so no two lists of values give the same bytes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

class CanonicalBytes {
 public:
  // The label says what the values are, and in which version.
  explicit CanonicalBytes(std::string_view label) { text(label); }

  CanonicalBytes& text(std::string_view value) {
    short_number(static_cast<std::uint32_t>(value.size()));
    bytes_ += value;
    return *this;
  }
  CanonicalBytes& number(std::uint64_t value) { return big_endian(value, 8); }
  CanonicalBytes& short_number(std::uint32_t value) { return big_endian(value, 4); }
  CanonicalBytes& texts(const std::vector<std::string>& values) {
    short_number(static_cast<std::uint32_t>(values.size()));
    for (const std::string& value : values) text(value);
    return *this;
  }
  CanonicalBytes& numbers(const std::vector<std::uint64_t>& values) {
    short_number(static_cast<std::uint32_t>(values.size()));
    for (const std::uint64_t value : values) number(value);
    return *this;
  }
  CanonicalBytes& optional_text(const std::optional<std::string>& value) {
    bytes_ += value ? '\1' : '\0';
    return value ? text(*value) : *this;
  }

  operator std::string_view() const { return bytes_; }

 private:
  CanonicalBytes& big_endian(std::uint64_t value, int size) {
    for (int at = size - 1; at >= 0; --at) bytes_ += static_cast<char>(value >> (8 * at));
    return *this;
  }

  std::string bytes_;
};

}  // namespace brask
