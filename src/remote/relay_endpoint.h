// Addresses of relays, through which a user's machines reach each other.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

// Without the query, the fragment and slashes at the end.
std::string_view relay_endpoint_base(std::string_view url);

// The protocol version that an address asks for: "?v=2".
std::optional<std::string_view> relay_endpoint_version(std::string_view url);

// Whether two addresses lead to one relay, so that a session with one holds for both.
bool same_relay_deployment(std::string_view a, std::string_view b);

}  // namespace brask
