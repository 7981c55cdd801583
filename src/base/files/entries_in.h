// entries_in: what lies in a directory, for those who can do without it.
#pragma once

#include <filesystem>
#include <system_error>
#include <vector>

namespace brask {

// Nothing where it can't be read, and what was read so far where that ends early.
inline std::vector<std::filesystem::path> entries_in(const std::filesystem::path& directory) {
  std::vector<std::filesystem::path> entries;
  std::error_code error;
  for (std::filesystem::directory_iterator at(directory, error), end; !error && at != end;
       at.increment(error)) {
    entries.push_back(at->path());
  }
  return entries;
}

}  // namespace brask
