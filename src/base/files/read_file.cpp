#include "base/files/read_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "base/async/descriptor.h"

namespace brask {

std::optional<std::string> read_file(const std::filesystem::path& path, std::size_t largest) {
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
  if (static_cast<std::size_t>(status.st_size) > largest) fail(EFBIG);

  // One byte more than expected, so that the end is usually seen without growing.
  std::string content(static_cast<std::size_t>(status.st_size) + 1, '\0');
  for (std::size_t length = 0;;) {
    const ssize_t count = ::read(file.get(), content.data() + length, content.size() - length);
    if (count < 0 && errno != EINTR) fail();
    if (count == 0) {
      content.resize(length);
      return content;
    }
    length += static_cast<std::size_t>(std::max<ssize_t>(count, 0));
    if (length > largest) fail(EFBIG);  // it has grown
    if (length == content.size()) content.resize(2 * length + 4096);
  }
}

std::optional<std::string> readable_file(const std::filesystem::path& path,
                                         std::size_t largest) try {
  return read_file(path, largest);
} catch (const std::system_error&) {
  return std::nullopt;
}

}  // namespace brask
