// Addresses and directories mean the same with and without slashes at their end.
#pragma once

#include <string_view>

namespace brask {

// Without any slash at the end; nothing is left of a text that has only slashes.
inline std::string_view without_slashes_at_end(std::string_view text) {
  return text.substr(0, text.find_last_not_of('/') + 1);
}

// The same for the path of a directory, where a slash alone is the root.
inline std::string_view directory_without_slashes(std::string_view path) {
  const std::string_view plain = without_slashes_at_end(path);
  return plain.empty() ? path.substr(0, 1) : plain;
}

}  // namespace brask
