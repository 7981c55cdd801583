/*
 * Removes folders with rmdir, which refuses one that isn't empty: either a whole tree of bare
 * folders, or one folder and then its parents up to a root that stays.
 */
#include "base/files/empty_folders.h"

#include <unistd.h>

#include <system_error>
#include <vector>

#include "base/files/is_within.h"

namespace brask {

namespace fs = std::filesystem;

bool remove_folders(const fs::path& folder) {
  std::error_code error;
  std::vector<fs::path> folders = {folder};
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (!fs::is_directory(entry.symlink_status(error))) return false;
    folders.push_back(entry.path());
  }
  // The walk lists a folder before those in it, so going backwards empties each one before its
  // turn. Nothing is removed until the walk has found no file.
  for (auto it = folders.rbegin(); it != folders.rend(); ++it) {
    if (::rmdir(it->c_str()) != 0) return false;
  }
  return true;
}

void remove_empty_folders(const fs::path& root, fs::path folder) {
  if (!root.is_absolute()) return;
  while (folder != root && is_within(folder, root) && ::rmdir(folder.c_str()) == 0) {
    folder = folder.parent_path();
  }
}

}  // namespace brask
