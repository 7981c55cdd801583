/*
 * Joins and compares paths as plain text, and lists a directory by handing its names to a
 * callback.
 */
#include "base/files/directory_tree.h"

#include <dirent.h>
#include <sys/stat.h>

#include <cerrno>
#include <memory>

namespace brask {

namespace {

struct CloseDirectory {
  void operator()(DIR* directory) const { ::closedir(directory); }
};

}  // namespace

std::string path_in(std::string_view directory, std::string_view name) {
  std::string path(directory);
  if (!path.ends_with('/')) path += '/';
  return path.append(name);
}

bool is_below(std::string_view directory, std::string_view path) {
  // A slash must follow the directory: /a/bc isn't below /a/b, but /a/b/c is. The directory itself
  // isn't below itself.
  return path.size() > directory.size() && path.starts_with(directory) &&
         (path[directory.size()] == '/' || directory.ends_with('/'));
}

bool list_directory(const std::string& directory,
                    const std::function<void(std::string_view name, bool is_directory)>& found) {
  const std::unique_ptr<DIR, CloseDirectory> open(::opendir(directory.c_str()));
  if (!open) return false;
  errno = 0;
  while (const dirent* entry = ::readdir(open.get())) {
    const std::string_view name = entry->d_name;
    struct stat status;
    const bool is_directory =
        entry->d_type == DT_DIR ||
        (entry->d_type == DT_UNKNOWN && ::lstat(path_in(directory, name).c_str(), &status) == 0 &&
         S_ISDIR(status.st_mode));
    if (name != "." && name != "..") found(name, is_directory);
    // readdir gives null both at the end and on failure. The callback may have changed errno, so
    // it is cleared before each read, and what is left after the loop is readdir's own.
    errno = 0;
  }
  return errno == 0;
}

}  // namespace brask
