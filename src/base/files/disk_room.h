// disk_room: how many bytes this process may still write to a disk.
#pragma once

#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <system_error>

namespace brask {

// Of the disk that has this path. Some leave the last of it to root. The largest number where
// nobody can tell.
inline std::uintmax_t disk_room(const std::filesystem::path& place) {
  std::error_code error;
  const std::filesystem::space_info disk = std::filesystem::space(place, error);
  if (error) return UINTMAX_MAX;
  return ::geteuid() == 0 ? disk.free : disk.available;
}

}  // namespace brask
