/*
 * Opens a listening TCP socket and hands out its connections one by one, without blocking.
 * try_take() and wake() belong together: a caller tries, and on nothing waits for what wake()
 * names before trying again. Both look at paused_until_, which a failed accept sets.
 */
#include "search/server/listener.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>
#include <iostream>
#include <system_error>

#include "base/net/sockets/socket_addresses.h"

namespace brask::search {

namespace {

constexpr auto kPause = std::chrono::milliseconds(200);

void turn_on(const Descriptor& socket, int level, int option) {
  const int on = 1;
  ::setsockopt(socket.get(), level, option, &on, sizeof on);
}

}  // namespace

Listener::Listener(const std::string& address) {
  const SocketAddresses all = socket_addresses(address, AI_PASSIVE);
  int error = 0;
  for (const addrinfo* at = all.get(); at; at = at->ai_next) {
    // Without blocking, since a client may be gone again when we accept it.
    socket_ = Descriptor(::socket(at->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (socket_) {
      // Has to come before bind(). It lets a restarted server take its port again while old
      // connections are still in TIME_WAIT.
      turn_on(socket_, SOL_SOCKET, SO_REUSEADDR);
      if (::bind(socket_.get(), at->ai_addr, at->ai_addrlen) == 0 &&
          ::listen(socket_.get(), SOMAXCONN) == 0) {
        return;
      }
    }
    // Saved before the next round assigns socket_, as closing the old one may change errno. If no
    // address works, the last one's error is thrown.
    error = errno;
  }
  throw std::system_error(error, std::generic_category(), "Can't listen on " + address);
}

std::string Listener::address() const {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  char host[NI_MAXHOST], port[NI_MAXSERV];
  ::getsockname(socket_.get(), any, &size);
  ::getnameinfo(any, size, host, sizeof host, port, sizeof port, NI_NUMERICHOST | NI_NUMERICSERV);
  // The brackets keep the colons of the host apart from the one before the port: ::1 and 4597 give
  // [::1]:4597, which the constructor takes again.
  const std::string name = address.ss_family == AF_INET6 ? "[" + std::string(host) + "]" : host;
  return name + ":" + port;
}

std::optional<Descriptor> Listener::try_take() {
  if (Clock::now() < paused_until_) return std::nullopt;
  Descriptor client(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
  if (client) {
    // An answer mustn't wait until the one before it has arrived, nor a dead machine count as a
    // client for ever.
    turn_on(client, IPPROTO_TCP, TCP_NODELAY);
    turn_on(client, SOL_SOCKET, SO_KEEPALIVE);
    return client;
  }
  // These three mean that nobody is waiting, a signal came or the client left again, so there is
  // nothing to report. After other errors, such as too many open files, the connection may stay
  // queued and the socket readable; without the pause the caller would try again at once, over and
  // over.
  if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) {
    std::clog << "daemon accept error: " + std::generic_category().message(errno) + "\n";
    paused_until_ = after(kPause);
  }
  return std::nullopt;
}

Wake Listener::wake() const {
  return Clock::now() < paused_until_ ? at(paused_until_).wake()
                                      : ready::to_read(socket_.get()).wake();
}

}  // namespace brask::search
