// Which IPv4 address this machine has.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace brask {

// The one from which it speaks with the rest of the world, which may be one of its own network
// only. Nothing when it has no network. Nothing is sent to find out.
std::optional<std::uint32_t> own_address();

// "203.0.113.7"
std::string address_text(std::uint32_t address);

}  // namespace brask
