// read_at: a part of an open file, wherever others read there.
#pragma once

#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <string>
#include <system_error>

namespace brask {

// Less where the file ends before. Throws std::system_error.
inline std::string read_at(int file, std::uint64_t from, std::size_t size) {
  std::string text(size, '\0');
  std::size_t length = 0;
  for (ssize_t count = -1; count != 0 && length < size;) {
    count = ::pread(file, text.data() + length, size - length, static_cast<off_t>(from + length));
    if (count < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category());
    if (count > 0) length += static_cast<std::size_t>(count);
  }
  text.resize(length);
  return text;
}

}  // namespace brask
