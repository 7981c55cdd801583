// Landmarks: one to three bytes in a row such that every match of a pattern holds them, or
// one of several such rows. To look for them is many times faster than to read a text.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "search/text/regex_tree.h"

namespace brask::search {

class Landmarks {
 public:
  // Nothing if a pattern has none, or only such as stand everywhere.
  static std::optional<Landmarks> of(const RegexTree& tree);

  // The first place at or after `from` where one may start; npos if there is none.
  std::size_t find(std::string_view text, std::size_t from) const;

  // What the bytes of every match are around one to three of them, which begin at `start`.
  struct Row {
    std::vector<std::bitset<256>> bytes;
    std::size_t start;
  };

 private:
  Landmarks(std::vector<Row> rows, std::size_t length);

  bool is_at(std::string_view text, std::size_t place) const;
  std::size_t find_fast(std::string_view text, std::size_t from, std::size_t last) const;

  static constexpr std::size_t kMaxLength = 3;
  static constexpr std::size_t kBefore = 8, kAround = 16;  // that are compared as well
  std::size_t length_;
  double frequency_ = 0;  // how often one is to be expected, by byte
  // The rows are shared out among eight bits. For each place from kBefore on, a byte has the
  // bits of all rows that accept it there, and the last number those that accept anything.
  std::array<std::array<std::uint8_t, 257>, kAround> bits_{};
  // The same for the halves of a byte: what both have in common is right, or too much.
  std::array<std::array<std::uint8_t, 16>, kMaxLength> low_{}, high_{};
};

}  // namespace brask::search
