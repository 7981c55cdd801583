// is_within: whether a path leads into a directory.
#pragma once

#include <algorithm>
#include <filesystem>
#include <system_error>

namespace brask {

// True for the directory itself. An empty one holds nothing. Both are compared as they are written,
// so they should be absolute and without links and dots.
inline bool is_within(const std::filesystem::path& path, const std::filesystem::path& directory) {
  return !directory.empty() && std::ranges::mismatch(directory, path).in1 == directory.end();
}

// Whether it is a file that lies in the directory, wherever links lead.
inline bool lies_in(const std::filesystem::path& file, const std::filesystem::path& directory) {
  std::error_code error;
  const std::filesystem::path root = std::filesystem::canonical(directory, error);
  const std::filesystem::path target = std::filesystem::canonical(file, error);
  return is_within(target, root) && std::filesystem::is_regular_file(target, error);
}

}  // namespace brask
