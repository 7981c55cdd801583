// The keys of a room: who gets them, who may give them, and new ones when somebody has to go.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "rooms/protocol/key_envelope.h"
#include "rooms/protocol/relay_access.h"
#include "rooms/protocol/relay_frames.h"
#include "rooms/store/room_view.h"
#include "rooms/store/rooms.h"

namespace brask {

// These work within somebody's change.

// All members that are active now.
std::vector<MemberSnapshotEntry> member_snapshot(RoomJournal& room);

// Seals the keys for a member, and keeps them until he has them.
void deliver_keys(RoomJournal& room, const std::string& device_id, const std::string& x25519_pub,
                  const WrappedRoomKeys& keys);
// Does so for all members but this device and `except`.
void deliver_keys_to_others(RoomJournal& room, const WrappedRoomKeys& keys,
                            const std::string& except = "");

// From that epoch on the member is none any more. He gets nothing more, and no agent works for him.
void expel(RoomJournal& room, MemberRecord member, std::uint64_t epoch);

// These do something whole. All throw RoomError.

// Takes over keys that another member has sent, and what he says of the others as far as he may.
// True when the room has another routing key from then on.
bool apply_key_envelope(Rooms& rooms, const std::string& room_id, const KeyEnvelope& envelope);

// Nothing that is said afterwards can be read by that device.
RoomSummaryView remove_member(Rooms& rooms, const std::string& room_id,
                              const std::string& device_id);

// The keys that a member lacks, if he may have them and this device may give them.
std::optional<KeyEnvelope> missing_keys(Rooms& rooms, const std::string& room_id,
                                        const std::string& device_id,
                                        const room_signal::AskForKeys& request);

std::vector<std::uint64_t> owned_epochs(RoomJournal& room);

// Notes that a member has the keys.
void acknowledge_keys(Rooms& rooms, const std::string& room_id, const std::string& device_id,
                      const room_signal::KeysArrived& ack);

// The keys that wait for members who haven't said yet that they have them.
std::vector<KeyEnvelope> pending_key_deliveries(RoomJournal& room);

}  // namespace brask
