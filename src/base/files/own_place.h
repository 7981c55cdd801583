// own_place: where a file or folder of ours lies inside of a directory that anybody may have
// filled, such as a project that was unpacked.
#pragma once

#include <filesystem>
#include <system_error>

#include "base/failure.h"

namespace brask {

// The directory is the user's, and may lie behind links. Throws Failure where one stands on the way
// from there, or the way leads out again: what is written or removed behind it would be anybody's.
inline std::filesystem::path own_place(const std::filesystem::path& directory,
                                       const std::filesystem::path& relative) {
  std::filesystem::path place = directory;
  for (const std::filesystem::path& name : relative) {
    place /= name;
    std::error_code error;
    if (name == ".." || name.is_absolute() || std::filesystem::is_symlink(place, error)) {
      throw Failure(place.string() + " is a link to another place");
    }
  }
  return place;
}

}  // namespace brask
