// link_target: where to write a file that people may keep elsewhere, with a link in its place.
#pragma once

#include <filesystem>
#include <system_error>

namespace brask {

// Without links, if something is there; otherwise the path itself.
inline std::filesystem::path link_target(const std::filesystem::path& path) {
  std::error_code error;
  std::filesystem::path target = std::filesystem::canonical(path, error);
  return error ? path : target;
}

}  // namespace brask
