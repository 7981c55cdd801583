/*
 * Turns host names into numeric addresses and tells which of these aren't public. The look-up runs
 * in a task of its own, because the system's call blocks.
 */
#include "base/net/sockets/host_addresses.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>

#include "base/async/task.h"
#include "base/net/sockets/socket_addresses.h"

namespace brask {

namespace {

std::vector<std::string> ask_system(const std::string& host) {
  // The port 0 is there only because socket_addresses() demands one.
  const SocketAddresses found = socket_addresses(host + ":0", AI_NUMERICSERV);
  std::vector<std::string> texts;
  for (const addrinfo* each = found.get(); each; each = each->ai_next) {
    std::array<char, NI_MAXHOST> text;
    if (::getnameinfo(each->ai_addr, each->ai_addrlen, text.data(), text.size(), nullptr, 0,
                      NI_NUMERICHOST) == 0) {
      texts.emplace_back(text.data());
    }
  }
  return texts;
}

bool is_private_v4(std::uint32_t address) {
  struct Range {
    std::uint32_t from;
    int bits;
  };
  constexpr Range kPrivate[] = {
      {0x00000000, 8},   // 0.0.0.0
      {0x0a000000, 8},   // 10.0.0.0
      {0x64400000, 10},  // 100.64.0.0
      {0x7f000000, 8},   // 127.0.0.0
      {0xa9fe0000, 16},  // 169.254.0.0
      {0xac100000, 12},  // 172.16.0.0
      {0xc0000000, 16},  // 192.0.0.0
      {0xc0a80000, 16},  // 192.168.0.0
      {0xe0000000, 4},   // 224.0.0.0
      {0xf0000000, 4},   // 240.0.0.0
  };
  return std::ranges::any_of(kPrivate, [&](const Range& range) {
    return (address ^ range.from) >> (32 - range.bits) == 0;
  });
}

}  // namespace

std::vector<std::string> look_up(const std::string& host) {
  // The host is copied, since the task may outlive this call.
  auto looking = spawn([host] { return ask_system(host); });
  try {
    return looking.join();
  } catch (const Cancelled&) {
    looking.abandon();
    throw;
  }
}

bool is_private_address(const std::string& address) {
  in_addr v4;
  if (::inet_pton(AF_INET, address.c_str(), &v4) == 1) return is_private_v4(ntohl(v4.s_addr));
  in6_addr v6;
  if (::inet_pton(AF_INET6, address.c_str(), &v6) != 1) return true;
  if (IN6_IS_ADDR_V4MAPPED(&v6)) {
    std::uint32_t mapped;
    std::memcpy(&mapped, v6.s6_addr + 12, sizeof mapped);
    return is_private_v4(ntohl(mapped));
  }
  // The mask ignores the lowest bit of the first byte, so both fc00::1 and fd12::1 match.
  return IN6_IS_ADDR_UNSPECIFIED(&v6) || IN6_IS_ADDR_LOOPBACK(&v6) || IN6_IS_ADDR_MULTICAST(&v6) ||
         IN6_IS_ADDR_LINKLOCAL(&v6) || (v6.s6_addr[0] & 0xfe) == 0xfc;
}

}  // namespace brask
