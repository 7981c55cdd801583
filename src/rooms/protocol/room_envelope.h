// SignedRoomEnvelope: an event of a room on its way. Anybody can tell who has sent it, and only
// those who have the room's key of that epoch can read it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/devices/device_identity.h"
#include "base/json/record.h"
#include "rooms/protocol/event_payloads.h"

namespace brask {

struct SignedRoomEnvelope {
  std::string t = "room_event";
  std::string room_id;
  std::uint64_t epoch = 0;
  std::string event_id;
  std::string sender_device_id;
  std::uint64_t sender_seq = 0;  // its sender's own count, from 1
  std::string hlc;
  std::vector<std::string> prev_heads;  // the newest events that the sender knew
  std::string nonce;
  std::string ciphertext;
  std::string sig;

  static void fields(auto& f, auto& it) {
    f("t", it.t, required);
    f("roomId", it.room_id, required);
    f("epoch", it.epoch, required);
    f("eventId", it.event_id, required);
    f("senderDeviceId", it.sender_device_id, required);
    f("senderSeq", it.sender_seq, required);
    f("hlc", it.hlc, required);
    f("prevHeads", it.prev_heads);
    f("nonce", it.nonce, required);
    f("ciphertext", it.ciphertext, required);
    f("sig", it.sig, required);
  }
  bool operator==(const SignedRoomEnvelope&) const = default;
};

// Encrypts and signs. `envelope` has all that anybody may know: the room, the epoch, the ids, the
// clock and the heads. Throws CollabProtocolError.
SignedRoomEnvelope seal_room_event(const IdentityKeyPair& sender, std::string_view epoch_key,
                                   SignedRoomEnvelope envelope, const RoomEventPayload& payload);

// Throws CollabProtocolError or ProtocolError unless it is well formed and signed by its sender.
void verify_envelope_signature(const SignedRoomEnvelope& envelope);
// The same, and gives what was sent.
RoomEventPayload open_room_event(std::string_view epoch_key, const SignedRoomEnvelope& envelope);

}  // namespace brask
