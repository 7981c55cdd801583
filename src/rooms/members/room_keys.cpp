/*
 * Makes, hands out and takes in the keys of a room: one key for each epoch, and the routing key
 * from which its tag for the relay is computed. remove_member starts a new epoch and queues sealed
 * envelopes in pending_key_deliveries, where they wait until acknowledge_keys marks them. The
 * receiving device passes an envelope to apply_key_envelope, which checks the sender before it
 * changes keys, meta or members. A device that lacks keys is answered by missing_keys, outside
 * that queue. All of them share the room's journal, and removed members stay in it as inactive
 * records.
 */
#include "rooms/members/room_keys.h"

#include <algorithm>

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/sqlite/columns.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "rooms/members/relay_route.h"
#include "rooms/members/room_life.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

namespace {

using enum RoomError::Kind;

// What the envelope says about the way to the relay. True when the room takes another key.
bool take_routing_key(RoomMetaRecord& meta, const WrappedRoomKeys& keys,
                      std::uint64_t epoch_before) {
  // Changes only the meta in memory; the caller has to save it. The order of routing keys is
  // decided by their generation, or by the epoch when the envelope gives generation 0.
  if (!keys.routing_key_b64u) return false;
  const std::string& key = *keys.routing_key_b64u;
  const std::uint64_t generation = keys.routing_generation, ours = meta.routing_generation;
  const bool differs = key != meta.routing_key_b64u;
  // Somebody who is still joining has no key of his own to defend, so he takes the one offered
  // without comparing.
  if (meta.status == RoomLifecycleStatus::pending_join) {
    meta.routing_generation = std::max(ours, generation);
  } else if (generation > 0) {
    // With ours at 5, an envelope of 4 is ignored, 5 with the same key changes nothing, 5 with
    // another key throws, and 6 is taken.
    if (generation < ours) return false;
    if (generation == ours && differs) {
      throw RoomError(invalid_state, "conflicting routing key at routing_generation " +
                                         std::to_string(generation));
    }
    meta.routing_generation = generation;
  } else {
    // The same order by epochs. It needs the epoch from before this envelope: with the raised one,
    // a new key in a new epoch would look like a conflict and throw.
    if (keys.current_epoch < epoch_before) return false;
    if (keys.current_epoch == epoch_before && differs) {
      throw RoomError(invalid_state,
                      "conflicting routing key at epoch " + std::to_string(epoch_before));
    }
    // The sender gave no number, so the change is counted here; the same key again leaves the
    // count as it is.
    if (differs) ++meta.routing_generation;
  }
  meta.routing_key_b64u = key;
  return differs;
}

// What a sender may say of the other members depends on who he is.
struct SnapshotRules {
  // True lifts the limits on owner and admin entries, but not the rule that the founder stays an
  // owner.
  bool owner_authority = false;
  // When this is empty it equals no device id, so no entry counts as the founder's.
  std::optional<std::string_view> route_owner;
  // The epoch of the envelope. A member removed in epoch 7 stays removed for a snapshot of epoch 7
  // or older; one of epoch 8 may bring him back. A removal without an epoch counts as 0.
  std::uint64_t epoch = 0;

  // Whether the entry holds. Throws when its sender had no right to say so.
  bool accept(const MemberSnapshotEntry& entry, const std::optional<MemberRecord>& known) const {
    const bool founder = route_owner == entry.device_id;
    const bool is_owner = entry.role == MemberRole::owner;
    if (founder && !is_owner) {
      throw RoomError(denied, "members_snapshot cannot assign non-Owner role to room route_owner");
    }
    // Name, agents and joined_epoch are left out, so a change in these alone doesn't count as
    // altering an admin.
    const bool same = known && known->role == entry.role &&
                      known->principal_id == entry.principal_id &&
                      known->x25519_pub == entry.x25519_pub;
    if (!owner_authority) {
      // Owners already known here can't be changed by such a sender. An entry that repeats role,
      // principal and key is skipped without being saved, so that an honest snapshot, which lists
      // the owner too, doesn't fail as a whole.
      if (known && (known->role == MemberRole::owner || founder)) {
        if (is_owner && known->principal_id == entry.principal_id &&
            known->x25519_pub == entry.x25519_pub) {
          return false;
        }
        throw RoomError(denied, "non-owner KeyEnvelope snapshot cannot tamper with Owner record");
      }
      // A known founder was dealt with above, so this one is new to this device, and his entry has
      // the owner role. Without this line the next check would throw.
      if (founder) return true;
      if (is_owner) {
        throw RoomError(denied, "non-owner KeyEnvelope snapshot cannot grant Owner role");
      }
      if (entry.role == MemberRole::admin && !same) {
        throw RoomError(denied, "non-owner KeyEnvelope snapshot cannot grant or alter Admin role");
      }
    }
    // The sender of the keys may not have heard yet that this member was removed.
    return !known || known->active || known->removed_epoch.value_or(0) < epoch;
  }
};

// Only the founder of a room lets people in, so he knows all members. Who is missing in his
// snapshot was removed, which this device may hear of too late to act on it.
void expel_missing(RoomJournal& room, const WrappedRoomKeys& keys) {
  const auto& snapshot = keys.members_snapshot;
  // An empty list says nothing about who was removed. Without this return the loop would expel the
  // others who joined in earlier epochs.
  if (snapshot.empty()) return;
  for (const MemberRecord& member : room.members()) {
    // Who joined in the epoch of the envelope may have come after the snapshot was made, so he
    // stays: at epoch 5, a missing member who joined in 4 is expelled, one who joined in 5 isn't.
    // This device doesn't expel itself.
    if (member.active && member.joined_epoch < keys.current_epoch &&
        member.device_id != room.device_id() &&
        std::ranges::find(snapshot, member.device_id, &MemberSnapshotEntry::device_id) ==
            snapshot.end()) {
      expel(room, member, keys.current_epoch);
    }
  }
}

// Takes the founder's or another's list of members, as far as its sender may speak for them. Gives
// whether it has the agents of this device.
bool take_members(RoomJournal& room, const WrappedRoomKeys& keys, const SnapshotRules& rules,
                  bool joining) {
  // Stays true when the snapshot doesn't list this device, and then nothing is announced.
  bool agents_are_known = true;
  for (const MemberSnapshotEntry& entry : keys.members_snapshot) {
    const bool is_me = entry.device_id == room.device_id();
    if (is_me) {
      agents_are_known = entry.mounted_agents == room.local_agents();
      // Only now this device learns since when it belongs to the room.
      if (joining) {
        // Written apart from the save below, so it holds even if the entry is turned down there.
        room.database.run("UPDATE members SET joined_epoch = ? WHERE device_id = ?",
                          entry.joined_epoch, entry.device_id);
      }
    }
    // False skips just this entry, while a throw abandons the whole envelope.
    if (!rules.accept(entry, room.member(entry.device_id))) continue;
    // For this device its own list of agents is kept, whatever the sender believes; the difference
    // is reported through the result instead.
    room.save({.device_id = entry.device_id,
               .principal_id = entry.principal_id,
               .x25519_pub = entry.x25519_pub,
               .display_name = entry.display_name,
               .role = entry.role,
               .joined_epoch = entry.joined_epoch,
               .mounted_agents = is_me ? room.local_agents() : entry.mounted_agents});
  }
  return agents_are_known;
}

}  // namespace

std::vector<MemberSnapshotEntry> member_snapshot(RoomJournal& room) {
  std::vector<MemberSnapshotEntry> snapshot;
  for (MemberRecord& it : room.members()) {
    // Leaving out the removed is what tells expel_missing on the other side that they are gone.
    if (!it.active) continue;
    snapshot.push_back({it.device_id, it.principal_id, it.x25519_pub, it.display_name, it.role,
                        it.joined_epoch, std::move(it.mounted_agents)});
  }
  return snapshot;
}

void deliver_keys(RoomJournal& room, const std::string& device_id, const std::string& x25519_pub,
                  const WrappedRoomKeys& keys) {
  const KeyEnvelope envelope = seal_key_envelope(room.identity, device_id, x25519_pub, keys);
  // There is one row for each recipient and epoch. A second envelope for the same epoch replaces
  // the first, and clearing acked_at makes it wait again even if the earlier one had arrived;
  // created_at keeps the first time.
  room.database.run(
      "INSERT INTO pending_key_deliveries "
      "(recipient_device_id, epoch, key_envelope_json, envelope_digest, created_at) "
      "VALUES (?, ?, ?, ?, ?) ON CONFLICT(recipient_device_id, epoch) DO UPDATE SET "
      "key_envelope_json = excluded.key_envelope_json, "
      "envelope_digest = excluded.envelope_digest, acked_at = NULL",
      device_id, envelope.epoch, write_record(envelope), key_envelope_digest(envelope),
      unix_seconds());
}

void deliver_keys_to_others(RoomJournal& room, const WrappedRoomKeys& keys,
                            const std::string& except) {
  for (const MemberRecord& member : room.members()) {
    // Nothing can be sealed for a member without an X25519 key, so he is passed over like the
    // removed ones.
    if (!member.active || member.device_id == room.device_id() || member.device_id == except ||
        member.x25519_pub.empty()) {
      continue;
    }
    try {
      in_room_terms([&] { deliver_keys(room, member.device_id, member.x25519_pub, keys); });
    } catch (const RoomError& error) {
      // An admin has made that member up. It mustn't keep all others from their keys, or him in the
      // room.
      if (error.kind != protocol) throw;
    }
  }
}

// The record comes by value, so the caller's own copy doesn't change; remove_member still uses his
// for the event.
void expel(RoomJournal& room, MemberRecord member, std::uint64_t epoch) {
  member.active = false;
  // SnapshotRules::accept compares this epoch with that of later snapshots, to keep an outdated
  // one from bringing the member back.
  member.removed_epoch = epoch;
  member.mounted_agents.clear();
  room.save(member);
  // Covers invites he used as well as those meant for him. COALESCE keeps the time of an earlier
  // revocation.
  room.database.run(
      "UPDATE pending_invites SET revoked_at = COALESCE(revoked_at, ?1) "
      "WHERE consumed_by = ?2 OR target_device_id = ?2",
      unix_seconds(), member.device_id);
  // Envelopes still waiting for him would otherwise go on being listed by pending_key_deliveries.
  room.database.run("DELETE FROM pending_key_deliveries WHERE recipient_device_id = ?",
                    member.device_id);
  room.revoke_mentions(member.device_id);
}

bool apply_key_envelope(Rooms& rooms, const std::string& room_id, const KeyEnvelope& envelope) {
  return rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    // Remembered now because the status becomes active further down, while several later steps
    // depend on whether the device was joining.
    const bool joining = meta.status == RoomLifecycleStatus::pending_join;
    if (meta.status == RoomLifecycleStatus::left) {
      throw RoomError(invalid_state, "refusing to apply KeyEnvelope to a room the host has left");
    }
    if (envelope.room_id != room_id) {
      throw RoomError(invalid_state, "key envelope room_id mismatch");
    }
    const std::string& sender_id = envelope.sender_device_id;
    const auto sender = room.member(sender_id);
    // A joining device may not have the inviter among its members yet, so the stored inviter id
    // stands in for a staff record. Once the room is active this no longer counts.
    const bool is_inviter = joining && meta.inviter_device_id == sender_id;
    if (!is_inviter && !(sender && sender->is_staff())) {
      throw RoomError(denied, "key envelope sender '" + sender_id +
                                  "' is not authorized for room '" + room_id + "'");
    }
    const WrappedRoomKeys keys = open_key_envelope(room.identity, envelope);
    if (keys.keys.empty()) {
      throw RoomError(invalid_state, "key envelope contains no epoch keys");
    }
    // Others have to come after these.
    constexpr std::uint64_t kLast = 1ULL << 53U;
    // remove_member adds one to both numbers. The largest 64-bit value would wrap to 0 there, and
    // everything after it would look old.
    if (keys.current_epoch > kLast || keys.routing_generation > kLast) {
      throw RoomError(invalid_state, "key envelope of an epoch that can't be");
    }
    for (const EpochKeyEntry& key : keys.keys) {
      // Nobody could be removed any more if he had given away the next key beforehand.
      if (key.epoch > keys.current_epoch) continue;
      room.put_epoch_key(key.epoch, b64u_decode_array(key.key_b64u, 32, "epoch_key"), sender_id);
    }
    // Taken before the epoch is raised, because the routing key and the member list are both
    // judged against it.
    const std::uint64_t epoch_before = meta.current_epoch;
    // The room moves on only if the key of that epoch is here, and max keeps an older envelope
    // from turning it back. With 5 as the current epoch, an envelope of 4 adds its keys and leaves
    // 5 standing.
    if (room.find_epoch_key(keys.current_epoch)) {
      meta.current_epoch = std::max(epoch_before, keys.current_epoch);
    }
    const bool rerouted = take_routing_key(meta, keys, epoch_before);

    bool agents_are_known = true;
    // An envelope of an older epoch may still bring keys, but its list of members is out of date
    // and is ignored.
    if (joining || keys.current_epoch >= epoch_before) {
      // The founder is looked up by the room id and not taken from the envelope. While joining, an
      // inviter who is the founder has owner authority even without a member record here.
      const auto route_owner = room_route_owner(room_id);
      agents_are_known = take_members(
          room, keys,
          {.owner_authority = (sender && sender->active && sender->role == MemberRole::owner) ||
                              (is_inviter && route_owner == sender_id),
           .route_owner = route_owner,
           .epoch = keys.current_epoch},
          joining);
      // Only the founder's snapshot is complete enough for an absence to mean a removal. From any
      // other sender a missing member stays.
      if (route_owner == sender_id) expel_missing(room, keys);
    }
    if (joining) room.end_joining();
    meta.status = RoomLifecycleStatus::active;
    meta.updated_at = unix_seconds();
    room.save(meta);
    // Who was away, or out of the room, may have said so in an epoch that others can't read.
    const auto me = room.member(room.device_id());
    // Without the key of the current epoch the announcement waits; a later envelope that shows the
    // same difference gets here again.
    if (!agents_are_known && me && room.find_epoch_key(meta.current_epoch)) {
      announce_agents(room, meta, *me);
    }
    // Tells the caller whether the routing key changed, and with it the room's tag.
    return rerouted;
  });
}

RoomSummaryView remove_member(Rooms& rooms, const std::string& room_id,
                              const std::string& device_id) {
  return rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    if (meta.status != RoomLifecycleStatus::active) {
      throw RoomError(invalid_state, "cannot remove member from a non-active room");
    }
    // Everything is checked before the first change. Staff may remove others, but an admin can't
    // remove an owner, and nobody removes himself this way.
    const auto me = room.member(room.device_id());
    if (!me) throw RoomError(denied, "local device is not a room member");
    if (!me->is_staff()) {
      throw RoomError(denied, "only room owner or admin can remove members and rekey");
    }
    if (device_id == room.device_id()) {
      throw RoomError(invalid_state,
                      "owner cannot remove self via remove_member_and_rekey; use leave_room");
    }
    auto target = room.member(device_id);
    if (!target) throw RoomError(invalid_state, "member '" + device_id + "' not found");
    if (me->role == MemberRole::admin && target->role == MemberRole::owner) {
      throw RoomError(denied, "admin cannot remove room owner");
    }

    // One more than the current generation, so that take_routing_key on the other devices prefers
    // this key to the one they have.
    AuthRotation rotation{.seq = meta.routing_generation + 1, .revoked = {device_id}};
    // Has to be computed before the new routing key replaces the old one in meta.
    rotation.old_tag =
        compute_room_auth_tag(room_id, b64u_decode_array(meta.routing_key_b64u, 32, "routing_key"));
    const std::string routing_key = derive_room_routing_key(room_id, new_device_secret());
    rotation.new_tag = compute_room_auth_tag(room_id, routing_key);
    // The new epoch gets a fresh key that isn't derived from an earlier one, so the keys the
    // removed member holds don't lead to it.
    const std::uint64_t epoch = ++meta.current_epoch;
    const std::string key{new_device_secret()};
    room.put_epoch_key(epoch, key, room.device_id());

    // Must come before the snapshot and the deliveries below. Both go by the active flag, and the
    // removed member would otherwise be listed and receive the new key.
    expel(room, *target, epoch);
    meta.routing_key_b64u = to_base64url(routing_key);
    meta.routing_generation = rotation.seq;
    meta.updated_at = unix_seconds();
    room.save(meta);

    // Carries just the key of the new epoch. Who lacks older ones gets them through missing_keys.
    deliver_keys_to_others(room, {.room_id = room_id,
                                  .current_epoch = epoch,
                                  .keys = {{epoch, to_base64url(key)}},
                                  .routing_key_b64u = meta.routing_key_b64u,
                                  .routing_generation = rotation.seq,
                                  .members_snapshot = member_snapshot(room)});
    // This copy still holds the data from before expel, so the key and agents are emptied here for
    // the event.
    target->x25519_pub.clear();
    target->mounted_agents.clear();
    const SignedRoomEnvelope event =
        tell_of_member(room, MemberUpdateAction::removed, *target, epoch, epoch);
    // Stored together, so that unconfirmed_rotations can give out the change of the tag along with
    // the event that explains it.
    insert_row(room.database, "local_rotations", PendingRotation{rotation, event},
               "ON CONFLICT DO NOTHING");
    return room_summary(room);
  });
}

std::optional<KeyEnvelope> missing_keys(Rooms& rooms, const std::string& room_id,
                                        const std::string& device_id,
                                        const room_signal::AskForKeys& request) {
  // Reads only: the envelope goes back to the caller and isn't queued. Who has no right to keys
  // gets nothing rather than an error.
  return rooms.read(room_id, [&](RoomJournal& room) -> std::optional<KeyEnvelope> {
    const RoomMetaRecord meta = room.meta();
    const auto me = room.member(room.device_id());
    const auto them = room.member(device_id);
    if (meta.status != RoomLifecycleStatus::active || !me || !me->is_staff() || !them ||
        !them->active || them->x25519_pub.empty()) {
      return std::nullopt;
    }
    const auto& have = request.have_epochs;
    std::vector<EpochKeyEntry> keys = room.epoch_keys();
    // A device that lists epochs 3 and 5 gets 4, though 5 is its current one. Without a list, all
    // up to its current epoch count as known. Keys from before the member joined are held back in
    // both cases.
    std::erase_if(keys, [&](const EpochKeyEntry& key) {
      const bool known = have.empty() ? key.epoch <= request.current_epoch
                                      : std::ranges::find(have, key.epoch) != have.end();
      return known || key.epoch < them->joined_epoch;
    });
    if (keys.empty() && request.current_epoch >= meta.current_epoch) return std::nullopt;
    return seal_key_envelope(room.identity, device_id, them->x25519_pub,
                             {.room_id = room_id,
                              .current_epoch = meta.current_epoch,
                              .keys = std::move(keys),
                              .routing_key_b64u = meta.routing_key_b64u,
                              .routing_generation = meta.routing_generation,
                              .members_snapshot = member_snapshot(room)});
  });
}

std::vector<std::uint64_t> owned_epochs(RoomJournal& room) {
  // A negative epoch would become a huge number in the cast below.
  Query rows(room.database, "SELECT epoch FROM epoch_keys WHERE epoch >= 0 ORDER BY epoch");
  return all_rows(rows, [](Query& row) { return static_cast<std::uint64_t>(row.integer(0)); });
}

void acknowledge_keys(Rooms& rooms, const std::string& room_id, const std::string& device_id,
                      const room_signal::KeysArrived& ack) {
  // A missing value and one of blanks alone are treated alike, and both are refused.
  const std::string digest(trim(ack.envelope_digest.value_or("")));
  const std::string signature(trim(ack.sig.value_or("")));
  if (digest.empty()) {
    throw RoomError(denied,
                    "KeyEnvelopeAck requires non-empty envelope_digest and Ed25519 signature");
  }
  if (signature.empty()) {
    throw RoomError(denied, "delivery-bound KeyEnvelopeAck requires Ed25519 signature");
  }
  rooms.in(room_id, [&](RoomJournal& room) {
    // Comes before any row is changed. The signature covers the device, room, epoch, digest and
    // list of epochs, so none of these can be swapped afterwards.
    verify_ed25519_strict(device_id,
                          key_ack_bytes(device_id, room_id, ack.epoch, digest, ack.acked_epochs),
                          signature, "key_envelope_ack");
    const std::int64_t now = unix_seconds();
    // Those without a digest were made before there were any.
    room.database.run(
        "UPDATE pending_key_deliveries SET acked_at = ?1 WHERE recipient_device_id = ?2 "
        "AND acked_at IS NULL AND (envelope_digest = ?3 OR (envelope_digest = '' AND epoch = ?4))",
        now, device_id, digest, ack.epoch);
    std::vector<std::uint64_t> epochs = ack.acked_epochs;
    // These are matched by epoch alone: a list of 3 and 4 settles whatever still waits for this
    // device in both.
    for (const std::uint64_t epoch : epochs) {
      room.database.run(
          "UPDATE pending_key_deliveries SET acked_at = ? WHERE recipient_device_id = ? "
          "AND acked_at IS NULL AND epoch = ?",
          now, device_id, epoch);
    }
    // Added only after the loop above. There it would settle the delivery of this epoch without
    // its digest, even if another envelope had replaced the acknowledged one.
    epochs.push_back(ack.epoch);
    for (const std::uint64_t epoch : epochs) {
      // The first time of delivery is kept, and revoked invites are left alone. An invite without
      // an admission epoch matches whichever epoch is acknowledged.
      room.database.run(
          "UPDATE pending_invites SET key_delivered_at = COALESCE(key_delivered_at, ?) "
          "WHERE consumed_by = ? AND revoked_at IS NULL "
          "AND (admission_epoch = ? OR admission_epoch IS NULL)",
          now, device_id, epoch);
    }
  });
}

std::vector<KeyEnvelope> pending_key_deliveries(RoomJournal& room) {
  std::vector<KeyEnvelope> pending;
  // Older epochs come first, and the id settles the order within one epoch.
  for (Query row(room.database,
                 "SELECT key_envelope_json FROM pending_key_deliveries WHERE acked_at IS NULL "
                 "ORDER BY epoch, id");
       row.next();) {
    // One that is damaged can't be sent; its recipient asks for what he lacks.
    if (auto keys = column_as<std::optional<KeyEnvelope>>(row, 0)) {
      pending.push_back(*std::move(keys));
    }
  }
  return pending;
}

}  // namespace brask
