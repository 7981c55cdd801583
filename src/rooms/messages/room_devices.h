// For tests: devices with rooms, which reach each other without a relay.
#pragma once

#include <string>

#include "base/files/temporary_directory.h"
#include "rooms/members/invites.h"
#include "rooms/members/room_keys.h"
#include "rooms/members/room_life.h"
#include "rooms/messages/chat_messages.h"
#include "rooms/store/room_sync.h"

namespace brask {

struct RoomDevice {
  const TemporaryDirectory files = {};
  Rooms rooms{files / "collab"};

  const std::string& id() const { return rooms.identity.device_id(); }

  std::string found(const std::string& name) {
    return create_room(rooms, {.name = name, .owner_display_name = "Founder"}).meta.room_id;
  }

  // Comes into the room that the other one has founded.
  void join(RoomDevice& founder, const std::string& room, const std::string& name,
            bool share_history = true) {
    prepare_join(rooms, create_invite(founder.rooms, room, 60, share_history, {}).encode_uri(),
                 name);
    admit(founder.rooms, room, rooms.in(room, pending_join).value());
    hear(founder, room);
  }

  // Takes the keys that wait for this device, and all events that it lacks.
  void hear(RoomDevice& other, const std::string& room, bool owner_online = true) {
    for (const auto& it : other.rooms.in(room, pending_key_deliveries)) {
      if (it.recipient_device_id == id()) apply_key_envelope(rooms, room, it);
    }
    const SyncVector ours = rooms.in(room, sync_vector);
    const auto page = other.rooms.in(
        room, [&](RoomJournal& it) { return missing_envelopes(it, ours, 1024 * 1024, {}); });
    for (const SignedRoomEnvelope& it : page.envelopes) {
      try {
        ingest_envelope(rooms, room, it, owner_online);
      } catch (const RoomError&) {
        // He may not say that.
      }
    }
    replay_deferred(rooms, room, owner_online);
  }

  // Says something, whether it may or not.
  SignedRoomEnvelope claim(const std::string& room, const RoomEventPayload& payload) {
    return rooms.in(room,
                    [&](RoomJournal& it) { return it.author(it.meta().current_epoch, payload); });
  }
};

}  // namespace brask
