// The way of a room to its relay, which changes when a member is removed.
#pragma once

#include <string>
#include <vector>

#include "rooms/protocol/relay_access.h"
#include "rooms/protocol/room_envelope.h"
#include "rooms/store/room_journal.h"

namespace brask {

std::string room_auth_tag(RoomJournal& room);

// Changes of the way that the relay hasn't confirmed, in their order, each with the event that
// tells the members why.
struct PendingRotation {
  AuthRotation rotation;
  SignedRoomEnvelope event;
};
std::vector<PendingRotation> unconfirmed_rotations(RoomJournal& room);
// With all that came before it.
void confirm_rotation(RoomJournal& room, const std::string& new_tag, std::uint64_t seq);

// For a relay that has lost the way: as it is now.
AuthRotation reclaimed_route(RoomJournal& room);

}  // namespace brask
