/*
 * Does non-blocking recv and send on a plain socket, with a count, nothing or an exception as the
 * outcome.
 */
#include "base/net/web_socket/byte_stream.h"

#include <sys/socket.h>

#include <cerrno>
#include <system_error>

namespace brask {

namespace {

std::optional<std::size_t> result_of(ssize_t count, const char* call) {
  if (count >= 0) return static_cast<std::size_t>(count);
  // An interrupted call counts as nothing yet.
  if (errno == EAGAIN || errno == EINTR) return std::nullopt;
  throw std::system_error(errno, std::generic_category(), call);
}

}  // namespace

std::optional<std::size_t> SocketStream::read(std::span<char> into) {
  return result_of(::recv(socket_.get(), into.data(), into.size(), MSG_DONTWAIT), "recv");
}

std::optional<std::size_t> SocketStream::write(std::string_view bytes) {
  // Without MSG_NOSIGNAL a closed peer would raise SIGPIPE here.
  return result_of(::send(socket_.get(), bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL),
                   "send");
}

}  // namespace brask
