/*
 * Walks a directory recursively and adds up the sizes of its regular files; an error of the walk
 * itself ends it with the sum so far.
 */
#include "base/files/directory_size.h"

#include <system_error>

namespace brask {

namespace fs = std::filesystem;

std::uint64_t directory_size(const fs::path& directory) {
  std::uint64_t size = 0;
  std::error_code error;
  const auto options = fs::directory_options::skip_permission_denied;
  for (fs::recursive_directory_iterator entry(directory, options, error), end;
       !error && entry != end; entry.increment(error)) {
    // Errors of a single entry are kept apart, as one in `error` would end the loop.
    std::error_code ignored;
    if (!fs::is_regular_file(entry->symlink_status(ignored))) continue;
    const auto bytes = entry->file_size(ignored);
    if (!ignored) size += bytes;
  }
  return size;
}

}  // namespace brask
