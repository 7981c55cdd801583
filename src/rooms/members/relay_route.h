// The way of a room to its relay, which changes when a member is removed.
#pragma once

#include <string>
#include <vector>

#include "rooms/protocol/relay_access.h"
#include "rooms/protocol/room_envelope.h"
#include "rooms/store/room_journal.h"

namespace brask {

std::string room_auth_tag(RoomJournal& room);

// Notes whether the relay lets this device into the room.
void note_refusal(RoomJournal& room, bool is_refused);

// Changes of the way that the relay hasn't confirmed, in their order, each with the event that
// tells the members why.
struct PendingRotation {
  AuthRotation rotation;
  SignedRoomEnvelope event;

  static void columns(auto& f, auto& it) {
    f("old_tag", it.rotation.old_tag);
    f("new_tag", it.rotation.new_tag);
    f("rotation_seq", it.rotation.seq);
    f("revoked", it.rotation.revoked);
    f("event_json", it.event);
  }
};
std::vector<PendingRotation> unconfirmed_rotations(RoomJournal& room);
// The relay has taken that change, and so all that came before it.
void confirm_rotation(RoomJournal& room, const std::string& new_tag, std::uint64_t seq);

// The way as it is now, for a relay that has lost it.
AuthRotation reclaimed_route(RoomJournal& room);

}  // namespace brask
