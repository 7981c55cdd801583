/*
 * Computes the room's tag from its routing key and reads or marks the changes of that key kept in
 * local_rotations. What unconfirmed_rotations gives out waits until confirm_rotation marks it,
 * while reclaimed_route builds the present state from the room's meta and members alone.
 */
#include "rooms/members/relay_route.h"

#include "base/sqlite/columns.h"

namespace brask {

std::string room_auth_tag(RoomJournal& room) {
  return compute_room_auth_tag(room.room_id,
                               b64u_decode_array(room.meta().routing_key_b64u, 32, "routing_key"));
}

void note_refusal(RoomJournal& room, bool is_refused) {
  room.database.run("UPDATE room_meta SET is_refused = ?1 WHERE id = 1 AND is_refused <> ?1",
                    is_refused);
}

std::vector<PendingRotation> unconfirmed_rotations(RoomJournal& room) {
  Query rows(room.database, "SELECT " + columns_of<PendingRotation>() +
                                " FROM local_rotations WHERE confirmed = 0 "
                                "ORDER BY rotation_seq, id");
  auto pending = all_rows<PendingRotation>(rows);
  // One whose event can't be read can't be told to anybody.
  std::erase_if(pending, [](const PendingRotation& it) { return it.event.event_id.empty(); });
  return pending;
}

void confirm_rotation(RoomJournal& room, const std::string& new_tag, std::uint64_t seq) {
  // Confirming number 5 confirms 1 to 5 as well. Rows numbered 0 have no place in that order, so
  // only their tag confirms them.
  room.database.run(
      "UPDATE local_rotations SET confirmed = 1 "
      "WHERE new_tag = ? OR (rotation_seq > 0 AND rotation_seq <= ?)",
      new_tag, seq);
}

AuthRotation reclaimed_route(RoomJournal& room) {
  const std::string tag = room_auth_tag(room);
  // Both tags are the same because nothing changes here.
  AuthRotation route{
      .old_tag = tag, .new_tag = tag, .seq = room.meta().routing_generation, .revoked = {}};
  for (const MemberRecord& member : room.members()) {
    if (!member.active) route.revoked.push_back(member.device_id);
  }
  return route;
}

}  // namespace brask
