// The socket addresses that a text such as "127.0.0.1:4597" or "[::1]:0" stands for.
#pragma once

#include <netdb.h>

#include <memory>
#include <string>

namespace brask {

// The first of a list, with the others behind it.
using SocketAddresses = std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)>;

// For streams. `flags` are those of getaddrinfo(). Throws std::system_error.
SocketAddresses socket_addresses(const std::string& address, int flags = 0);

}  // namespace brask
