/*
 * Makes written data durable at three scopes: whole file systems with syncfs, a single path with
 * fsync, and many paths by doing the latter in parallel. A failed system call is thrown with its
 * path.
 */
#include "base/files/wait_for_disks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/async/parallel.h"

namespace brask {

void wait_for_disks(const std::vector<std::filesystem::path>& places) {
  std::set<dev_t> disks;
  for (const auto& place : places) {
    const Descriptor opened(::open(place.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat status;
    if (!opened && errno == ENOENT) continue;
    // insert() tells whether the device is new, so two places on one file system cost a single
    // syncfs.
    if (!opened || ::fstat(opened.get(), &status) != 0 ||
        (disks.insert(status.st_dev).second && ::syncfs(opened.get()) != 0)) {
      throw std::system_error(errno, std::generic_category(), place.string());
    }
  }
}

void wait_for_disk(const std::filesystem::path& path) {
  const Descriptor opened(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  // Some drives have nothing to wait for.
  if (!opened || (::fsync(opened.get()) != 0 && errno != EINVAL)) {
    throw std::system_error(errno, std::generic_category(), path.string());
  }
}

void wait_for_each(const std::vector<std::filesystem::path>& paths) {
  constexpr std::size_t kWorthATask = 50, kMost = 32;
  // 120 paths get 1 + 2 = 3 tasks; from 1550 on it stays at 32.
  each_in_parallel(std::min(1 + paths.size() / kWorthATask, kMost), paths, wait_for_disk);
}

}  // namespace brask
