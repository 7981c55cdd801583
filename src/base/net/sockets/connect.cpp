/*
 * Opens a TCP connection by trying a host's addresses in the order in which they were found, until
 * one answers. The sockets don't block; waiting is left to wait_for().
 */
#include "base/net/sockets/connect.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <system_error>

#include "base/async/wait.h"
#include "base/net/sockets/socket_addresses.h"

namespace brask {

namespace {

// Gives the error, or 0.
int connect(const Descriptor& socket, const addrinfo& to) {
  if (!socket) return errno;
  if (::connect(socket.get(), to.ai_addr, to.ai_addrlen) == 0) return 0;
  if (errno != EINPROGRESS) return errno;
  // The socket becomes writable when the attempt is over, whether it worked or not. SO_ERROR then
  // tells which, with 0 for success.
  wait_for(ready::to_write(socket.get()));
  int error = 0;
  socklen_t size = sizeof error;
  ::getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
  return error;
}

}  // namespace

Descriptor connect_to(const std::string& address) {
  const SocketAddresses all = socket_addresses(address);
  // Holds the failure of the latest attempt, which is what the exception reports when no address
  // is left.
  int error = 0;
  for (const addrinfo* to = all.get(); to; to = to->ai_next) {
    Descriptor socket(::socket(to->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    error = connect(socket, *to);
    if (error != 0) continue;
    // Requests are short, and none should wait until the one before it has arrived.
    const int on = 1;
    ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return socket;
  }
  throw std::system_error(error, std::generic_category(), "Can't connect to " + address);
}

}  // namespace brask
