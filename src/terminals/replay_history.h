// ReplayHistory: what a terminal has shown lately, so that a new window can draw it again and go
// on from there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// Keeps the latest output, in pieces that were written at one size of the terminal. Every byte
// has an offset, counted from the beginning of the terminal and never given again, also when
// everything is cleared. Cuts fall between characters.
class ReplayHistory {
 public:
  static constexpr std::size_t kMostBytes = 4 * 1024 * 1024;
  static constexpr std::size_t kMostPieces = 2000;

  void record_output(std::uint16_t cols, std::uint16_t rows, std::string_view text);
  void record_resize(std::uint16_t cols, std::uint16_t rows);
  void clear();
  // Whether nothing was ever shown.
  bool has_not_begun() const { return total_ == 0; }

  struct Page {
    JsonArray events;  // all pieces, each with the size that the terminal had then
    std::string data;
    std::uint64_t history_size = 0;
    std::uint64_t next_offset = 0;
    std::uint64_t cursor = 0;
    bool truncated = false;
  };
  // The output from an offset on, with at most `budget` bytes, but at least a character.
  Page page(std::uint64_t after, std::size_t budget) const;

 private:
  struct Piece {
    std::uint16_t cols;
    std::uint16_t rows;
    std::string data;
    std::size_t begin = 0;  // what is before it has been given up

    std::string_view text() const { return std::string_view(data).substr(begin); }
    void drop(std::size_t count);
  };
  void enforce_limits();
  void forget_oldest();

  std::deque<Piece> pieces_;
  std::uint64_t total_ = 0;  // bytes ever recorded
  std::size_t retained_ = 0;
};

}  // namespace brask
