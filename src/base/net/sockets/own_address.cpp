#include "base/net/sockets/own_address.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>

#include "base/async/descriptor.h"

namespace brask {

std::optional<std::uint32_t> own_address() {
  constexpr std::uint32_t kNobody = 0xC0000201;  // 192.0.2.1, which no machine has
  const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{
      .sin_family = AF_INET, .sin_port = htons(53), .sin_addr = {.s_addr = htonl(kNobody)}};
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  // Connecting a datagram socket only chooses the route and with it the local address.
  // getsockname() then overwrites the destination in `address` with that.
  if (!socket || ::connect(socket.get(), any, size) != 0 ||
      ::getsockname(socket.get(), any, &size) != 0) {
    return std::nullopt;
  }
  return ntohl(address.sin_addr.s_addr);
}

std::string address_text(std::uint32_t address) {
  std::array<char, INET_ADDRSTRLEN> text{};
  const in_addr it{htonl(address)};
  ::inet_ntop(AF_INET, &it, text.data(), text.size());
  return text.data();
}

}  // namespace brask
