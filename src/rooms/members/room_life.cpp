#include "rooms/members/room_life.h"

#include <algorithm>

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "rooms/protocol/relay_access.h"

namespace brask {

namespace {

RoomMetaPayload meta_payload(const RoomMetaRecord& meta) {
  return {meta.name, meta.description, meta.project_slug, meta.git_collab};
}

}  // namespace

MemberRecord require_active_member(RoomJournal& room, const RoomMetaRecord& meta) {
  auto me = room.member(room.device_id());
  if (!me || !me->active || meta.status != RoomLifecycleStatus::active) {
    throw RoomError(RoomError::Kind::denied, "inactive membership");
  }
  return *std::move(me);
}

std::vector<RoomSummaryView> list_rooms(Rooms& rooms) {
  std::vector<RoomSummaryView> all;
  for (const std::string& id : rooms.ids()) {
    try {
      all.push_back(rooms.in(id, room_summary));
    } catch (const RoomError&) {
      // One damaged room hides no other.
    }
  }
  std::ranges::sort(all, [](const auto& a, const auto& b) {
    return a.updated_at != b.updated_at ? a.updated_at > b.updated_at : a.room_id < b.room_id;
  });
  return all;
}

RoomSummaryView create_room(Rooms& rooms, const CreateRoomInput& input) {
  constexpr std::size_t kPrefix = 11;
  const std::string name(trim(input.name));
  if (name.empty()) {
    throw RoomError(RoomError::Kind::invalid_state, "room name must not be empty");
  }
  const std::string device = rooms.identity.device_id();
  const std::string id = "rm_" + device + "_" + random_b64u(16);
  return rooms.in_new(id, [&](RoomJournal& room) {
    const std::int64_t now = unix_seconds();
    const RoomMetaRecord meta{
        .room_id = id,
        .name = name,
        .description = input.description,
        .project_slug = input.project_slug,
        .routing_key_b64u = to_base64url(derive_room_routing_key(id, new_device_secret())),
        .relay_urls = input.relay_urls,
        .git_collab = input.git_collab.value_or(
            GitCollabMetadata{.remote_name = "origin",
                              .branch_prefix = "collab/" + id.substr(0, kPrefix),
                              .default_branch = "main"}),
        .created_at = now,
        .updated_at = now};
    room.save(meta);
    room.put_epoch_key(1, std::string(new_device_secret()), device);
    const std::string_view owner = trim(input.owner_display_name);
    const MemberRecord me{.device_id = device,
                          .principal_id = device,
                          .x25519_pub = rooms.identity.x25519_public_b64u(),
                          .display_name = std::string(owner.empty() ? "Owner" : owner),
                          .role = MemberRole::owner};
    room.save(me);
    room.author(1, RoomEventPayload::of(meta_payload(meta)));
    room.author(1, RoomEventPayload::of(MemberUpdatePayload{.action = MemberUpdateAction::joined,
                                                            .device_id = device,
                                                            .principal_id = device,
                                                            .x25519_pub = me.x25519_pub,
                                                            .display_name = me.display_name,
                                                            .role = me.role,
                                                            .new_epoch = 1}));
    // Nobody else is there yet: who joins asks for them.
    room.database.run("DELETE FROM pending_broadcasts");
    return room_summary(room);
  });
}

RoomSummaryView rename_room(Rooms& rooms, const std::string& room_id, const std::string& name,
                            const std::optional<std::string>& description) {
  constexpr std::size_t kLongest = 120;
  const std::string_view wanted = trim(name);
  if (wanted.empty() || wanted.size() > kLongest) {
    throw RoomError(RoomError::Kind::invalid_state, "room name must be 1..=120 characters");
  }
  return rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    if (!require_active_member(room, meta).is_staff()) {
      throw RoomError(RoomError::Kind::denied, "only room owner or admin can rename the room");
    }
    meta.name = wanted;
    if (description) meta.description = trim(*description);
    meta.updated_at = unix_seconds();
    room.save(meta);
    room.author(meta.current_epoch, RoomEventPayload::of(meta_payload(meta)));
    return room_summary(room);
  });
}

RoomSummaryView leave_room(Rooms& rooms, const std::string& room_id) {
  return rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    const auto me = room.member(room.device_id());
    if (meta.status == RoomLifecycleStatus::active && me && me->active &&
        room.find_epoch_key(meta.current_epoch)) {
      room.author(meta.current_epoch,
                  RoomEventPayload::of(MemberUpdatePayload{.action = MemberUpdateAction::updated,
                                                           .device_id = me->device_id,
                                                           .principal_id = me->principal_id,
                                                           .display_name = me->display_name,
                                                           .role = me->role}));
    }
    const std::int64_t now = unix_seconds();
    meta.status = RoomLifecycleStatus::left;
    meta.updated_at = now;
    room.save(meta);
    room.database.run("DELETE FROM pending_joins WHERE room_id = ?", room_id);
    room.database.run(
        "UPDATE mention_jobs SET status = 'revoked', completed_at = ?, lease_until = NULL "
        "WHERE status IN ('pending', 'running')",
        now);
    return room_summary(room);
  });
}

void persist_relay_url(Rooms& rooms, const std::string& room_id, const std::string& url) {
  const std::string wanted(trim(url));
  if (wanted.empty()) return;
  rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    if (!meta.relay_urls.empty() && meta.relay_urls.front() == wanted) return;
    std::erase(meta.relay_urls, wanted);
    meta.relay_urls.insert(meta.relay_urls.begin(), wanted);
    meta.updated_at = unix_seconds();
    room.save(meta);
  });
}

}  // namespace brask
