// The addresses under which this machine is known in its networks.
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <memory>
#include <set>

#include "base/async/descriptor.h"
#include "base/text/ascii.h"
#include "phones/lan_listener.h"

namespace brask {

namespace {

// In the order of their values.
using Addresses = std::set<std::uint32_t>;

std::optional<std::uint32_t> usable_address(const sockaddr* address) {
  if (!address || address->sa_family != AF_INET) return std::nullopt;
  const std::uint32_t value = ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr);
  const bool is_loopback = value >> 24 == 127;
  const bool is_link_local = value >> 16 == 0xA9FE;  // 169.254.0.0/16
  if (value == 0 || is_loopback || is_link_local) return std::nullopt;
  return value;
}

// The address from which this machine speaks with the rest of the world. Nothing is sent, and
// nobody has the address that it asks the system about.
std::optional<std::uint32_t> default_address() {
  const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in far{};
  far.sin_family = AF_INET;
  far.sin_port = htons(53);
  far.sin_addr.s_addr = htonl(0xC0000201);
  sockaddr_storage own{};
  socklen_t size = sizeof own;
  if (!socket || ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&far), sizeof far) ||
      ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &size)) {
    return std::nullopt;
  }
  return usable_address(reinterpret_cast<const sockaddr*>(&own));
}

// Networks of containers and the like, where no phone is.
bool is_virtual(std::string_view interface) {
  constexpr std::string_view kBeginnings[] = {"docker",  "br-",  "veth",   "virbr", "cni",
                                              "flannel", "kube", "podman", "cali",  "tunl"};
  const std::string name = to_lower(interface);
  return std::ranges::any_of(kBeginnings,
                             [&](std::string_view it) { return name.starts_with(it); });
}

std::string url_of(std::uint32_t address, std::uint16_t port) {
  std::array<char, INET_ADDRSTRLEN> text{};
  const in_addr it{htonl(address)};
  ::inet_ntop(AF_INET, &it, text.data(), text.size());
  return "ws://" + std::string(text.data()) + ":" + std::to_string(port) + "/mobile/v1";
}

}  // namespace

std::vector<std::string> discover_lan_urls(std::uint16_t port) {
  constexpr std::size_t kMostUrls = 8;
  if (port == 0) return {};
  Addresses physical;
  Addresses others;
  ifaddrs* list = nullptr;
  if (::getifaddrs(&list) == 0) {
    const std::unique_ptr<ifaddrs, decltype(&::freeifaddrs)> held(list, &::freeifaddrs);
    for (const ifaddrs* it = list; it; it = it->ifa_next) {
      const auto address = usable_address(it->ifa_addr);
      if (address) (is_virtual(it->ifa_name) ? others : physical).insert(*address);
    }
  }
  std::vector<std::uint32_t> addresses;
  if (const auto first = default_address()) {
    addresses.push_back(*first);
    physical.erase(*first);
  }
  addresses.insert(addresses.end(), physical.begin(), physical.end());
  if (addresses.empty()) addresses.assign(others.begin(), others.end());
  if (addresses.empty()) addresses = {INADDR_LOOPBACK};
  std::vector<std::string> urls;
  for (const std::uint32_t address : addresses) {
    if (urls.size() < kMostUrls) urls.push_back(url_of(address, port));
  }
  return urls;
}

}  // namespace brask
