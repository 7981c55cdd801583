#include "base/net/sockets/socket_addresses.h"

#include <sys/socket.h>

#include <cerrno>
#include <system_error>

namespace brask {

SocketAddresses socket_addresses(const std::string& address, int flags) {
  const std::size_t colon = address.rfind(':');
  if (colon == std::string::npos) {
    throw std::system_error(EINVAL, std::generic_category(), address + " has no port");
  }
  std::string host = address.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  const addrinfo wanted{.ai_flags = flags, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  const int unknown = ::getaddrinfo(host.c_str(), address.c_str() + colon + 1, &wanted, &found);
  if (unknown != 0) {
    throw std::system_error(EADDRNOTAVAIL, std::generic_category(),
                            address + ": " + ::gai_strerror(unknown));
  }
  return {found, ::freeaddrinfo};
}

}  // namespace brask
