#include "rooms/members/relay_route.h"

#include "base/json/texts_in.h"

namespace brask {

std::string room_auth_tag(RoomJournal& room) {
  return compute_room_auth_tag(room.room_id,
                               b64u_decode_array(room.meta().routing_key_b64u, 32, "routing_key"));
}

std::vector<PendingRotation> unconfirmed_rotations(RoomJournal& room) {
  std::vector<PendingRotation> pending;
  for (Query row(room.database,
                 "SELECT old_tag, new_tag, rotation_seq, revoked, event_json FROM local_rotations "
                 "WHERE confirmed = 0 ORDER BY rotation_seq, id");
       row.next();) {
    PendingRotation it{
        {.old_tag = row.text(0), .new_tag = row.text(1), .seq = at_least(0, row.integer(2))}, {}};
    try {
      it.event = parse_record<SignedRoomEnvelope>(row.text(4));
      it.rotation.revoked = texts_in(parse_json(row.text(3)));
    } catch (const JsonError&) {
      if (it.event.event_id.empty()) continue;
    }
    pending.push_back(std::move(it));
  }
  return pending;
}

void confirm_rotation(RoomJournal& room, const std::string& new_tag, std::uint64_t seq) {
  room.database.run(
      "UPDATE local_rotations SET confirmed = 1 "
      "WHERE new_tag = ? OR (rotation_seq > 0 AND rotation_seq <= ?)",
      new_tag, seq);
}

AuthRotation reclaimed_route(RoomJournal& room) {
  const std::string tag = room_auth_tag(room);
  AuthRotation route{
      .old_tag = tag, .new_tag = tag, .seq = room.meta().routing_generation, .revoked = {}};
  for (const MemberRecord& member : room.members()) {
    if (!member.active) route.revoked.push_back(member.device_id);
  }
  return route;
}

}  // namespace brask
