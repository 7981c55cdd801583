/*
 * Walks a folder without following links and sorts what it finds into files that fit a
 * checkpoint's limits and files that don't or can't be read. Subfolders themselves land in neither
 * list.
 */
#include "changes/review/folder_files.h"

#include <unistd.h>

#include <cstdint>
#include <system_error>

#include "changes/checkpoints/capture.h"

namespace brask {

namespace fs = std::filesystem;

FolderFiles files_in_folder(const fs::path& folder) {
  // As much as a checkpoint takes of files that git doesn't have.
  const CaptureLimits limits;
  // Nobody reads the names of more.
  constexpr std::size_t kMostNames = 10'000;
  FolderFiles found;
  std::uintmax_t size = 0;
  std::error_code error;
  // Asks about the path itself, so a link to a folder counts as a link and gives an empty result.
  if (fs::symlink_status(folder, error).type() != fs::file_type::directory) return found;
  for (fs::recursive_directory_iterator it(folder, error), end;
       !error && it != end && found.lost.size() < kMostNames; it.increment(error)) {
    std::error_code gone;
    const fs::file_status status = it->symlink_status(gone);
    if (gone || fs::is_directory(status)) continue;
    const bool is_file = fs::is_regular_file(status);
    const std::uintmax_t its_size = is_file ? it->file_size(gone) : 0;
    const bool can_be_read =
        fs::is_symlink(status) || (is_file && ::access(it->path().c_str(), R_OK) == 0);
    // `size` counts kept files alone. One that is too big for the room left doesn't use it up, and
    // a smaller one after it may still fit.
    if (!can_be_read || gone || its_size > limits.untracked_file ||
        size + its_size > limits.all_files || found.kept.size() >= limits.files) {
      found.lost.push_back(it->path());
    } else {
      found.kept.push_back(it->path());
      size += its_size;
    }
  }
  return found;
}

}  // namespace brask
