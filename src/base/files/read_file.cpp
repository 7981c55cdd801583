/*
 * Opens the path once and asks the descriptor, not the path again, what kind of file it is, so
 * that what was checked is what read_open() reads. A missing file is an answer, not an error.
 */
#include "base/files/read_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/files/read_open.h"

namespace brask {

std::optional<std::string> read_file(const std::filesystem::path& path, std::size_t largest) {
  // The default argument is evaluated at each call, so a plain fail() takes the errno of that
  // moment.
  const auto fail = [&](int error = errno) {
    throw std::system_error(error, std::generic_category(), "Can't read " + path.string());
  };
  // Opening a named pipe would block until somebody writes to it.
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!file) {
    if (errno == ENOENT) return std::nullopt;
    fail();
  }
  struct stat status;
  if (::fstat(file.get(), &status) != 0) fail();
  if (S_ISDIR(status.st_mode)) fail(EISDIR);
  if (!S_ISREG(status.st_mode)) fail(EINVAL);
  try {
    return read_open(file, largest);
  } catch (const std::system_error& error) {
    // read_open() knows no path, so the message gets it here.
    throw std::system_error(error.code(), "Can't read " + path.string());
  }
}

std::optional<std::string> readable_file(const std::filesystem::path& path,
                                         std::size_t largest) try {
  return read_file(path, largest);
} catch (const std::system_error&) {
  return std::nullopt;
}

}  // namespace brask
