#include "base/files/rename.h"

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace brask {

namespace {

bool rename_with(unsigned flags, const std::filesystem::path& from,
                 const std::filesystem::path& to) {
  return ::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), flags) == 0;
}

}  // namespace

void rename_to_new(const std::filesystem::path& from, const std::filesystem::path& to) {
  if (rename_with(RENAME_NOREPLACE, from, to)) return;
  // Network file systems don't know it. There only files can do without.
  const bool is_unknown = errno == EINVAL || errno == ENOSYS;
  if (is_unknown && ::link(from.c_str(), to.c_str()) == 0 && ::unlink(from.c_str()) == 0) return;
  throw std::system_error(errno, std::generic_category(), "Can't rename to " + to.string());
}

void exchange_names(const std::filesystem::path& a, const std::filesystem::path& b) {
  if (rename_with(RENAME_EXCHANGE, a, b)) return;
  throw std::system_error(errno, std::generic_category(), "Can't replace " + b.string());
}

}  // namespace brask
