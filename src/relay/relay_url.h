// Addresses of relays, through which a user's machines reach each other.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/net/web_url.h"

namespace brask {

// The protocol version that an address asks for: "?v=2".
std::optional<std::string_view> relay_endpoint_version(std::string_view url);

// Whether two addresses lead to one relay, so that a session with one holds for both.
bool same_relay_deployment(std::string_view a, std::string_view b);

// One text for all addresses that lead to one relay. Throws Failure for what is no address of one.
std::string relay_deployment(std::string_view url);

// Where users sign in who name no relay of their own. BRASK_RELAY_HOST says on which host; without
// it that is one which nobody can have.
std::string official_relay_endpoint();

// What a relay is reached under, without the query. Throws Failure for what is no address of one.
WebUrl validate_relay_base_url(std::string_view url);
// The same for an address to which a token goes: that has to use TLS, or lead to this machine.
WebUrl validate_authenticated_relay_url(std::string_view url);

// A former address of the official relay, which serves nobody any more.
bool is_retired_official_relay(std::string_view url);
// Whether the user has to sign in anew, since nothing is to be sent to that address.
bool persisted_relay_requires_migration(std::string_view url);

// The address of something on the relay: `path` begins with a slash. Throws Failure.
std::string relay_endpoint(std::string_view relay_url, std::string_view path);

// Where another device goes that is to control this one. Throws Failure.
std::string pairing_url(std::string_view relay_url, std::string_view device_id);

}  // namespace brask
