// is_within: whether a path leads into a directory.
#pragma once

#include <algorithm>
#include <filesystem>

namespace brask {

// True for the directory itself. Both are compared as they are written, so they should be absolute
// and without links and dots.
inline bool is_within(const std::filesystem::path& path, const std::filesystem::path& directory) {
  return std::ranges::mismatch(directory, path).in1 == directory.end();
}

}  // namespace brask
