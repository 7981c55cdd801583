// Ids in rooms, and whose signature is whose. A device's id is the public key that verifies what it
// signs.
#pragma once

#include <optional>
#include <string_view>

#include "base/failure.h"
#include "base/json/record.h"

namespace brask {

// What another device has sent isn't what it should be.
struct CollabProtocolError : Failure {
  using Failure::Failure;
};
[[noreturn]] void fail_signature(std::string_view of);

// What another device has written, as a record.
template <class Record>
Record parse_sent(std::string_view text) try {
  return parse_record<Record>(text);
} catch (const JsonError& error) {
  throw CollabProtocolError(std::string("Serialization error: ") + error.what());
}

// Letters and digits of ASCII, "-" and "_", and as many as that.
bool is_id(std::string_view text, std::size_t least, std::size_t most);

// Throws CollabProtocolError.
void validate_room_id(std::string_view room_id);

// The device that has founded the room, which stands in the ids that we make. Nothing for others.
std::optional<std::string_view> room_route_owner(std::string_view room_id);

// Throws CollabProtocolError unless the device has signed the message, and ProtocolError when its
// id or the signature can't be read. `context` names what was signed.
void verify_ed25519_strict(std::string_view device_id, std::string_view message,
                           std::string_view signature, std::string_view context);

}  // namespace brask
