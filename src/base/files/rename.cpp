#include "base/files/rename.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "base/async/descriptor.h"

namespace brask {

namespace {

bool rename_with(unsigned flags, const std::filesystem::path& from,
                 const std::filesystem::path& to) {
  return ::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), flags) == 0;
}

// Takes a name with something empty, which may be replaced.
bool take_name(const std::filesystem::path& name, bool for_directory) {
  if (for_directory) return ::mkdir(name.c_str(), 0700) == 0;
  const Descriptor file(::open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  return static_cast<bool>(file);
}

}  // namespace

void rename_to_new(const std::filesystem::path& from, const std::filesystem::path& to) {
  if (rename_with(RENAME_NOREPLACE, from, to)) return;
  // Network file systems don't know it. On most of them a file can have both names for a moment.
  if (errno == EINVAL || errno == ENOSYS) {
    if (::linkat(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), 0) == 0) {
      if (::unlink(from.c_str()) == 0) return;
    } else if (errno != EEXIST && take_name(to, is_directory(symlink_status(from)))) {
      if (::rename(from.c_str(), to.c_str()) == 0) return;
      const int error = errno;
      ::remove(to.c_str());
      errno = error;
    }
  }
  throw std::system_error(errno, std::generic_category(), "Can't rename to " + to.string());
}

void exchange_names(const std::filesystem::path& a, const std::filesystem::path& b) {
  if (rename_with(RENAME_EXCHANGE, a, b)) return;
  throw std::system_error(errno, std::generic_category(), "Can't replace " + b.string());
}

}  // namespace brask
