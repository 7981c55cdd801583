// TextFile: a file that is searched, whole or in parts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/async/descriptor.h"

namespace brask::search {

// For any number of threads. Everything throws AppError when the system refuses to read.
class TextFile {
 public:
  // One that is gone, or no file any more, is an empty text.
  explicit TextFile(std::string path);

  // What is added later doesn't count.
  std::uint64_t size() const { return size_; }

  // The bytes from `offset` on: fewer than fit only where the file ends.
  std::size_t read(std::uint64_t offset, std::span<char> into) const;

  // All of them. `holder` only ever grows, so that it serves for many files.
  std::string_view text(std::string& holder) const;

 private:
  [[noreturn]] void fail(int error) const;

  std::string path_;
  Descriptor file_;
  std::uint64_t size_ = 0;
};

}  // namespace brask::search
