/*
 * Checks that a path leads to a directory, and reads a directory in one pass. The type that
 * readdir gives with a name is used where it is enough, so most plain files and directories need
 * no further system call. Entries keep the order in which the system gives them.
 */
#include "workspaces/files/directory_listing.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <string_view>
#include <utility>

#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"

namespace brask {

void check_directory(const std::filesystem::path& directory) {
  std::error_code ignored;
  const auto status = std::filesystem::status(directory, ignored);
  if (!std::filesystem::exists(status)) {
    throw Failure(fill_in("Directory does not exist: '{}'", directory.string()));
  }
  if (!std::filesystem::is_directory(status)) {
    throw Failure(fill_in("Path is not a directory: '{}'", directory.string()));
  }
}

DirectoryListing DirectoryListing::read(const std::filesystem::path& directory) {
  const auto fail = [&] {
    throw Failure(
        fill_in("Failed to read directory '{}': {}", directory.string(), os_error(errno)));
  };
  DirectoryListing all{directory, {::opendir(directory.c_str()), ::closedir}, {}};
  if (!all.open) fail();
  // readdir gives null at the end and on failure alike, and only errno tells which. It is
  // therefore cleared before each call, also after a continue.
  for (errno = 0; const dirent* entry = ::readdir(all.open.get()); errno = 0) {
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    ListedEntry listed{.name = std::string(name),
                       .folded = to_lower(name),
                       .is_directory = entry->d_type == DT_DIR,
                       .is_link = entry->d_type == DT_LNK};
    struct stat status;
    // Some file systems give no type, and a link's target has to be looked up. The first call
    // follows links and the second doesn't, so a link to a directory is both.
    if (entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) {
      const int file = ::dirfd(all.open.get());
      listed.is_directory =
          ::fstatat(file, entry->d_name, &status, 0) == 0 && S_ISDIR(status.st_mode);
      listed.is_link = ::fstatat(file, entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0 &&
                       S_ISLNK(status.st_mode);
    }
    all.entries.push_back(std::move(listed));
  }
  if (errno != 0) fail();
  return all;
}

}  // namespace brask
