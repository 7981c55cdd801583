/*
 * Splits an address at its last colon, looks up the host and tries the addresses found, one after
 * the other, until one accepts. The sockets don't block; connect() waits with wait_for() instead.
 * The caller owns the descriptor it gets, which stays non-blocking.
 */
#include "search/client/connect.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <memory>
#include <system_error>

#include "base/async/wait.h"

namespace brask::search {

namespace {

// Gives the error, or 0.
int connect(const Descriptor& socket, const addrinfo& to) {
  // Still the error of ::socket(), so no other call may come between.
  if (!socket) return errno;
  if (::connect(socket.get(), to.ai_addr, to.ai_addrlen) == 0) return 0;
  if (errno != EINPROGRESS) return errno;
  // Writable means that the attempt is over, not that it worked; SO_ERROR tells which.
  wait_for(ready::to_write(socket.get()));
  int error = 0;
  socklen_t size = sizeof error;
  ::getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
  return error;
}

}  // namespace

Descriptor connect_to(const std::string& address) {
  // The last one, as IPv6 addresses have colons too: "[::1]:80" gives "[::1]" and "80", and the
  // brackets go below.
  const std::size_t colon = address.rfind(':');
  if (colon == std::string::npos) {
    throw std::system_error(EINVAL, std::generic_category(), address + " has no port");
  }
  std::string host = address.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);

  const addrinfo wanted{.ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  const int unknown = ::getaddrinfo(host.c_str(), address.c_str() + colon + 1, &wanted, &found);
  if (unknown != 0) {
    // Codes of getaddrinfo() aren't errno values, so only their text is kept.
    throw std::system_error(EHOSTUNREACH, std::generic_category(),
                            address + ": " + ::gai_strerror(unknown));
  }
  const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> all(found, ::freeaddrinfo);

  // When all addresses fail, the error of the last one is thrown.
  int error = 0;
  for (const addrinfo* to = found; to; to = to->ai_next) {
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

}  // namespace brask::search
