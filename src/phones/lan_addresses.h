// The addresses under which phones may reach this machine in its networks.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace brask {

// Those of a listener with that port; the likeliest first.
std::vector<std::string> discover_lan_urls(std::uint16_t port);

}  // namespace brask
