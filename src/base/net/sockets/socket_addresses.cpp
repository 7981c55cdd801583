/*
 * Splits a text into host and port and has getaddrinfo() resolve them. The list is handed over
 * with its deleter, so the caller's pointer frees all of it.
 */
#include "base/net/sockets/socket_addresses.h"

#include <sys/socket.h>

#include <cerrno>
#include <system_error>

namespace brask {

namespace {

// What looking up a name ends with isn't among the system's errors.
class LookUpErrors final : public std::error_category {
 public:
  const char* name() const noexcept override { return "getaddrinfo"; }
  std::string message(int code) const override { return ::gai_strerror(code); }
};

}  // namespace

SocketAddresses socket_addresses(const std::string& address, int flags) {
  // The last colon counts, as an IPv6 host has colons of its own: "[::1]:0" gives "[::1]" and "0".
  const std::size_t colon = address.rfind(':');
  if (colon == std::string::npos) {
    throw std::system_error(EINVAL, std::generic_category(), address + " has no port");
  }
  std::string host = address.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  const addrinfo wanted{.ai_flags = flags, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  const int unknown = ::getaddrinfo(host.c_str(), address.c_str() + colon + 1, &wanted, &found);
  // Static, because the error code in the exception refers to its category and is used after this
  // call.
  static const LookUpErrors kLookUp;
  if (unknown != 0) throw std::system_error(unknown, kLookUp, address);
  return {found, ::freeaddrinfo};
}

}  // namespace brask
