#include "base/async/descriptor.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "base/async/wait.h"

namespace brask {

namespace {

// Asks again after a signal or a wake that came too early.
template <class Call>
std::size_t transfer(ready source, const char* name, Call call) {
  for (;;) {
    if (source.descriptor >= 0) wait_for(source);
    const ssize_t count = call();
    if (count >= 0) return static_cast<std::size_t>(count);
    if (errno != EINTR && errno != EAGAIN) {
      throw std::system_error(errno, std::generic_category(), name);
    }
  }
}

}  // namespace

void Descriptor::close() {
  if (number_ >= 0) ::close(std::exchange(number_, -1));
}

Pipe make_pipe() {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0)
    throw std::system_error(errno, std::generic_category(), "pipe");
  return {Descriptor(ends[0]), Descriptor(ends[1])};
}

std::size_t read_some(int descriptor, std::span<char> into) {
  return transfer(ready::to_read(descriptor), "read",
                  [&] { return ::read(descriptor, into.data(), into.size()); });
}

void write_all(int descriptor, std::string_view bytes) {
  struct stat status;
  const mode_t kind = ::fstat(descriptor, &status) == 0 ? status.st_mode & S_IFMT : 0;
  // Files take anything, and sockets what they have room for. A blocking pipe that is
  // ready takes PIPE_BUF bytes at once; one byte more may block.
  const std::size_t most = kind == S_IFREG || kind == S_IFSOCK ? SSIZE_MAX : PIPE_BUF;
  while (!bytes.empty()) {
    const auto chunk = bytes.substr(0, most);
    bytes.remove_prefix(transfer(ready::to_write(descriptor), "write", [&] {
      return kind == S_IFSOCK
                 ? ::send(descriptor, chunk.data(), chunk.size(), MSG_DONTWAIT | MSG_NOSIGNAL)
                 : ::write(descriptor, chunk.data(), chunk.size());
    }));
  }
}

}  // namespace brask
