/*
 * Takes the size from fstat() as a first guess only, and reads until read() returns 0, as the file
 * may grow or shrink meanwhile.
 */
#include "base/files/read_open.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace brask {

std::string read_open(const Descriptor& file, std::size_t largest) {
  const auto fail = [](int error) { throw std::system_error(error, std::generic_category()); };
  struct stat status;
  if (::fstat(file.get(), &status) != 0) fail(errno);
  const auto expected = static_cast<std::size_t>(status.st_size);
  if (expected > largest) fail(EFBIG);
  // One byte more than expected, so that the end is usually seen without growing.
  std::string content(expected + 1, '\0');
  for (std::size_t length = 0;;) {
    const ssize_t count = ::read(file.get(), content.data() + length, content.size() - length);
    if (count < 0 && errno != EINTR) fail(errno);
    if (count == 0) {
      content.resize(length);
      return content;
    }
    if (count > 0) length += static_cast<std::size_t>(count);
    if (length > largest) fail(EFBIG);  // it has grown
    // With no room left, read() would be asked for 0 bytes and its 0 taken for the end. A file of
    // 10 bytes that grows fills 11, and gets 4118.
    if (length == content.size()) content.resize(2 * length + 4096);
  }
}

}  // namespace brask
