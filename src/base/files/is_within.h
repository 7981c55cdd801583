// is_within: whether a path leads into a directory; seen_from: what it is called in another one.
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

// The same place with `there` for the directory `here`: in another working tree, or where a link
// leads to the same one. What isn't within `here` stays as it is.
inline std::filesystem::path seen_from(const std::filesystem::path& there,
                                       const std::filesystem::path& path,
                                       const std::filesystem::path& here) {
  if (path == here) return there;
  return is_within(path, here) ? (there / path.lexically_relative(here)).lexically_normal() : path;
}

// Whether it is a file that lies in the directory, wherever links lead.
inline bool lies_in(const std::filesystem::path& file, const std::filesystem::path& directory) {
  std::error_code error;
  const std::filesystem::path root = std::filesystem::canonical(directory, error);
  const std::filesystem::path target = std::filesystem::canonical(file, error);
  return is_within(target, root) && std::filesystem::is_regular_file(target, error);
}

}  // namespace brask
