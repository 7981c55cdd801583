/*
 * Builds the WebSocket URLs that phones can try, from the IPv4 addresses of this machine. The
 * addresses of the interfaces are sorted into physical and virtual ones. The result begins with
 * what own_address() gives, goes on with the physical ones, and falls back to virtual ones, then
 * to loopback, only when nothing better was found.
 */
#include "phones/lan_addresses.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netinet/in.h>

#include <algorithm>
#include <memory>
#include <set>

#include "base/net/sockets/own_address.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

// In the order of their values.
using Addresses = std::set<std::uint32_t>;

// Whether a phone in the same network could reach it.
bool is_usable(std::uint32_t address) {
  const bool is_loopback = address >> 24 == 127;
  const bool is_link_local = address >> 16 == 0xA9FE;  // 169.254.0.0/16
  return address != 0 && !is_loopback && !is_link_local;
}

// Networks of containers and the like, where no phone is.
bool is_virtual(std::string_view interface) {
  constexpr std::string_view kBeginnings[] = {"docker",  "br-",  "veth",   "virbr", "cni",
                                              "flannel", "kube", "podman", "cali",  "tunl"};
  const std::string name = to_lower(interface);
  return std::ranges::any_of(kBeginnings,
                             [&](std::string_view it) { return name.starts_with(it); });
}

}  // namespace

std::vector<std::string> discover_lan_urls(std::uint16_t port) {
  constexpr std::size_t kMostUrls = 8;
  if (port == 0) return {};
  Addresses physical;
  Addresses others;
  ifaddrs* list = nullptr;
  if (::getifaddrs(&list) == 0) {
    // Frees the list on each way out, also when an insert throws.
    const std::unique_ptr<ifaddrs, decltype(&::freeifaddrs)> held(list, &::freeifaddrs);
    for (const ifaddrs* it = list; it; it = it->ifa_next) {
      // An interface without an address has a null ifa_addr.
      if (!it->ifa_addr || it->ifa_addr->sa_family != AF_INET) continue;
      const auto* const own = reinterpret_cast<const sockaddr_in*>(it->ifa_addr);
      const std::uint32_t address = ntohl(own->sin_addr.s_addr);
      if (is_usable(address)) (is_virtual(it->ifa_name) ? others : physical).insert(address);
    }
  }
  std::vector<std::uint32_t> addresses;
  if (const auto first = own_address(); first && is_usable(*first)) {
    addresses.push_back(*first);
    // It stands first already and must not come twice.
    physical.erase(*first);
  }
  addresses.insert(addresses.end(), physical.begin(), physical.end());
  if (addresses.empty()) addresses.assign(others.begin(), others.end());
  if (addresses.empty()) addresses = {INADDR_LOOPBACK};
  std::vector<std::string> urls;
  for (const std::uint32_t address : addresses) {
    if (urls.size() == kMostUrls) break;
    urls.push_back("ws://" + address_text(address) + ":" + std::to_string(port) + "/mobile/v1");
  }
  return urls;
}

}  // namespace brask
