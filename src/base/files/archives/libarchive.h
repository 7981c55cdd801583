// What packing and unpacking have in common. For this folder alone.
#pragma once

#include <archive.h>
#include <archive_entry.h>

#include <array>
#include <cerrno>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/async/cancel.h"
#include "base/text/os_error.h"

namespace brask {

using ArchiveHandle = std::unique_ptr<archive, int (*)(archive*)>;

inline std::string archive_fault(archive* archive) {
  const char* const text = ::archive_error_string(archive);
  const int code = ::archive_errno(archive);
  const std::string fault = text ? text : "unknown archive error";
  // Its own codes are negative, or stand for no failure of the system.
  return code == ENOSPC || code == EDQUOT || code == EFBIG ? fault + ": " + os_error(code) : fault;
}

// Gives the content of the current entry in pieces. False when it can't be read to its end.
inline bool read_entry(archive* from, const std::function<void(std::string_view)>& take) {
  std::array<char, 64 * 1024> buffer;
  for (;;) {
    throw_if_cancelled();
    const la_ssize_t count = ::archive_read_data(from, buffer.data(), buffer.size());
    if (count <= 0) return count == 0;
    take({buffer.data(), static_cast<std::size_t>(count)});
  }
}

}  // namespace brask
