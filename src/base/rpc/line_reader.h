// LineReader: cuts the input into lines of limited length.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/async/wait.h"

namespace brask {

// A source of lines. Half a line survives a wait that something else won.
class LineReader {
 public:
  // Reported once; the rest of such a line is skipped, not stored.
  struct TooLong {
    static constexpr std::size_t kMostBytes = 1024;
    std::string beginning;
  };
  struct End {};
  using Line = std::variant<std::string, TooLong, End>;

  // A line may have `limit` bytes, not counting its line feed.
  LineReader(int descriptor, std::size_t limit);

  // The last line needs no line feed. Throws std::system_error.
  std::optional<Line> try_take();
  Wake wake() const { return ready::to_read(descriptor_).wake(); }

 private:
  bool fill();

  const int descriptor_;
  const std::size_t limit_;
  std::vector<char> buffer_;
  std::size_t begin_ = 0;  // of what is not yet taken from the buffer
  std::size_t end_ = 0;
  bool ended_ = false;
  std::string line_;
  bool skipping_ = false;
};

}  // namespace brask
