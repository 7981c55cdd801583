// How a member shows the relay that he belongs to a room, which the relay itself can't read.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/devices/device_identity.h"

namespace brask {

// The secret that all members of a room have, made of 32 random bytes. Throws CollabProtocolError.
std::string derive_room_routing_key(std::string_view room_id, std::string_view routing_secret);
// What the relay gets to see of that secret.
std::string compute_room_auth_tag(std::string_view room_id, std::string_view routing_key);

// A device's answer to the relay's challenge.
std::string sign_room_relay_auth(const IdentityKeyPair& identity, std::string_view challenge);

// From then on another tag opens the room, and these devices are shut out.
struct AuthRotation {
  std::string old_tag;
  std::string new_tag;
  std::uint64_t seq = 0;
  std::vector<std::string> revoked;
};
std::string sign_room_auth_rotation(const IdentityKeyPair& identity, std::string_view room_id,
                                    const AuthRotation& rotation);

// What is wrong with the address of a relay. Empty when nothing is.
std::string_view relay_url_fault(const std::string& url);

// How many relays a room or an invitation names at most.
inline constexpr std::size_t kMostRelays = 8;

// Throws CollabProtocolError unless an invitation may name these relays.
void validate_relay_urls(const std::vector<std::string>& urls);

}  // namespace brask
