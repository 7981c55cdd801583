/*
 * Lets a device into a room by an invitation that one joiner can use. On the founding owner's
 * device create_invite stores the secret and returns a signed token; on the joiner's, prepare_join
 * checks that token, marks the room as pending and keeps a signed request, which pending_join
 * reads back. The inviting device then passes the request to admit, which compares it with the
 * stored invitation, hands out keys and announces the new member. The invitation's row records
 * that outcome, so that a repeated request gets the first answer again instead of a second
 * admission.
 */
#include "rooms/members/invites.h"

#include <algorithm>

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/json/record_code.h"
#include "base/sqlite/columns.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "rooms/members/room_keys.h"
#include "rooms/members/room_life.h"
#include "rooms/protocol/relay_access.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

namespace {

using enum RoomError::Kind;

// A row of pending_invites. While consumed_by is empty the invitation is unused; once it is set,
// the same joiner may ask again until delivered_at is set too.
struct Invite {
  std::string id;
  std::string secret;  // sealed in the database
  // When empty, any device that can prove the secret may use the invitation.
  std::optional<std::string> target;
  std::int64_t expires_at = 0;
  bool share_history = false;
  // The room's epoch when the invitation was made. admit compares it with the epoch of a removal,
  // to tell old invitations from new ones.
  std::uint64_t issued_epoch = 0;
  std::optional<std::int64_t> revoked_at;
  std::optional<std::string> consumed_by;
  // What the joiner was answered, and when he had that.
  std::optional<std::uint64_t> admission_epoch;
  std::optional<std::string> admission_keys;
  std::optional<std::int64_t> delivered_at;

  // Serves both the select in find_invite and the insert in create_invite. The table also has
  // consumed_at and admission_event_json, which aren't listed here: admit writes them with its own
  // statement.
  static void columns(auto& f, auto& it) {
    f("invite_nonce", it.id);
    f("invite_secret_b64u", it.secret);
    f("target_device_id", it.target);
    f("expires_at", it.expires_at);
    f("share_history", it.share_history);
    f("issued_epoch", it.issued_epoch);
    f("revoked_at", it.revoked_at);
    f("consumed_by", it.consumed_by);
    f("admission_epoch", it.admission_epoch);
    f("admission_key_envelope_json", it.admission_keys);
    f("key_delivered_at", it.delivered_at);
  }
};

Invite find_invite(RoomJournal& room, const std::string& id) {
  Query row(room.database,
            "SELECT " + columns_of<Invite>() + " FROM pending_invites WHERE invite_nonce = ?", id);
  auto invite = one_row<Invite>(row);
  if (!invite) throw RoomError(invalid_invite, "invite_id is unknown");
  // From here on the secret is in the clear, so this record must not be written back as it is.
  invite->secret = room.seal.open(invite->secret, "pending_invites.invite_secret_b64u");
  return *std::move(invite);
}

// Older versions have taken any text for the address of a relay, and any number of them.
std::vector<std::string> relays_for_others(const std::vector<std::string>& urls) {
  std::vector<std::string> relays;
  for (const std::string& text : urls) {
    std::string url(trim(text));
    // The text is trimmed before it is compared, so an address and the same one with a space after
    // it count once. Order is kept, and whatever comes after the first kMostRelays good ones is
    // dropped.
    if (relays.size() < kMostRelays && relay_url_fault(url).empty() &&
        std::ranges::find(relays, url) == relays.end()) {
      relays.push_back(std::move(url));
    }
  }
  return relays;
}

// Whether the last word on what the room is about can be read, and counts, in this epoch.
bool is_described(RoomJournal& room, std::uint64_t epoch) {
  return room.database
      .number("SELECT 1 FROM staff_events WHERE kind = ? AND epoch = ? LIMIT 1",
              RoomMetaPayload::kind, epoch)
      .has_value();
}

// Whether the invitation lets this joiner in. Throws when it doesn't.
void check_invite(const Invite& invite, const JoinRequest& request, const std::string& device_id,
                  std::int64_t now) {
  // admit makes these checks before it looks whether the invitation is used, so a revoked or
  // expired one isn't answered a second time either.
  if (invite.revoked_at) throw RoomError(invalid_invite, "invite has been revoked");
  // The last second still counts: with expires_at 1000, a request at 1000 gets in and one at 1001
  // doesn't.
  if (now > invite.expires_at) throw RoomError(invalid_invite, "invite has expired");
  if (invite.target && *invite.target != request.joiner_device_id) {
    throw RoomError(invalid_invite, "joiner does not match pre-bound invite target");
  }
  const auto secret = from_base64url(invite.secret);
  if (!secret || secret->size() != 32) {
    throw RoomError(invalid_invite, "stored invite secret is missing/invalid");
  }
  // The request must name this device as the inviter, and prove that the joiner knows the secret,
  // without containing a check of its own on who else may have seen it.
  if (request.inviter_device_id != device_id || !request.proves(*secret)) {
    throw RoomError(invalid_invite, "invalid join_proof: requester does not possess invite_secret");
  }
}

// The answer was lost: it is sent once more.
void repeat_answer(RoomJournal& room, const Invite& invite, const JoinRequest& request) {
  if (invite.consumed_by != request.joiner_device_id || invite.delivered_at) {
    throw RoomError(invalid_invite, "invite has already been consumed");
  }
  const auto joiner = room.member(request.joiner_device_id);
  // The membership has to be the one this invitation gave. If the joiner came in at epoch 4, was
  // removed and came back at epoch 6 by another invitation, 6 differs from 4 and the old one is
  // refused.
  if (!joiner || !joiner->active || joiner->removed_epoch ||
      (invite.admission_epoch && joiner->joined_epoch != *invite.admission_epoch)) {
    throw RoomError(invalid_invite,
                    "invite retry rejected: member is no longer active in this admission");
  }
  if (!invite.admission_keys) {
    throw RoomError(invalid_invite, "invite retry missing immutable admission envelope");
  }
  // Queues the stored event as it was first signed, so a repeat opens no epoch and makes no second
  // event. IGNORE leaves one that is still queued as it is.
  room.database.run(
      "INSERT OR IGNORE INTO pending_broadcasts (event_id, envelope) "
      "SELECT json_extract(admission_event_json, '$.eventId'), admission_event_json "
      "FROM pending_invites WHERE invite_nonce = ? AND admission_event_json IS NOT NULL",
      request.invite_id);
}

}  // namespace

CollabInviteToken create_invite(Rooms& rooms, const std::string& room_id, std::uint64_t ttl_secs,
                                bool share_history, const std::vector<std::string>& relay_urls) {
  constexpr std::uint64_t kMinute = 60, kWeek = 7 * 24 * 60 * 60;
  return rooms.in(room_id, [&](RoomJournal& room) {
    const RoomMetaRecord meta = room.meta();
    const auto me = room.member(room.device_id());
    if (!me) throw RoomError(denied, "local device is not a room member");
    // The role of owner isn't enough: the room id itself has to name this device as the founder,
    // which is what prepare_join compares the signer with.
    if (!me->active || me->role != MemberRole::owner ||
        meta.status != RoomLifecycleStatus::active ||
        room_route_owner(room_id) != room.device_id()) {
      throw RoomError(denied, "only the active founding owner can create invites");
    }
    // Limited before the cast, so that a huge number can't turn negative: 0 becomes 60 seconds,
    // 3600 stays, and 1000000 becomes 604800, a week.
    const auto ttl = static_cast<std::int64_t>(std::clamp(ttl_secs, kMinute, kWeek));
    CollabInviteToken token = CollabInviteToken::create_signed(
        room.identity,
        {.room_id = room_id,
         .room_name = meta.name,
         .relay_urls = relay_urls.empty() ? relays_for_others(meta.relay_urls) : relay_urls,
         .expires_at = unix_seconds() + ttl},
        b64u_decode_array(meta.routing_key_b64u, 32, "routing_key"));
    // admit can only check a joiner's proof against this row, so the secret is kept here, sealed,
    // as well as in the token.
    insert_row(room.database, "pending_invites",
               Invite{.id = token.invite_id,
                      .secret = room.seal.seal(token.invite_secret),
                      .target = token.target_device_id,
                      .expires_at = token.expires_at,
                      .share_history = share_history,
                      .issued_epoch = meta.current_epoch});
    return token;
  });
}

RoomSummaryView prepare_join(Rooms& rooms, const std::string& invite_uri,
                             const std::string& display_name) {
  const std::string& device = rooms.identity.device_id();
  // Decoded and verified before any room is opened, so that a bad token leaves nothing behind.
  const CollabInviteToken token = in_room_terms([&] {
    CollabInviteToken token = CollabInviteToken::decode_uri(invite_uri);
    token.verify(unix_seconds());
    return token;
  });
  const std::string& inviter = token.inviter_device_id;
  if (token.target_device_id && *token.target_device_id != device) {
    throw RoomError(invalid_invite, "invite token is pre-bound to a different device");
  }
  // An id that names no founder passes here, and the inviter is then saved as an admin further
  // down instead of as the owner.
  const auto founder = room_route_owner(token.room_id);
  if (founder && *founder != inviter) {
    throw RoomError(invalid_invite, "invite signer does not match founding room owner");
  }
  const std::string name(is_blank(display_name) ? "Member" : trim(display_name));
  return rooms.in_new(token.room_id, [&](RoomJournal& room) {
    const std::int64_t now = unix_seconds();
    RoomMetaRecord meta;
    if (const auto known = room.find_meta()) {
      meta = *known;
      const auto me = room.member(device);
      // An invitation may revive a room that was left, refused or is still pending, but not
      // replace one this device is active in.
      const bool is_in = me && me->active && !meta.is_refused;
      if (meta.status == RoomLifecycleStatus::active && is_in) {
        throw RoomError(
            invalid_state,
            "room is already active; refusing to overwrite trusted room state with invite");
      }
      if (meta.inviter_device_id && *meta.inviter_device_id != inviter) {
        throw RoomError(invalid_invite, "invite signer conflicts with existing room trust root");
      }
      // Members who are no longer active count too: a known owner has to be the inviter, whatever
      // has become of the membership.
      for (const MemberRecord& member : room.members()) {
        if (member.role == MemberRole::owner && member.device_id != inviter) {
          throw RoomError(invalid_invite, "invite signer conflicts with known room owner");
        }
      }
    } else {
      meta = {.room_id = token.room_id,
              .name = is_blank(token.room_name) ? token.room_id : token.room_name,
              .created_at = now};
    }
    // Taken from the new token even when the room is known. Its name, creation time and epoch stay
    // as they were.
    meta.relay_urls = token.relay_urls;
    meta.routing_key_b64u = token.routing_key;
    meta.status = RoomLifecycleStatus::pending_join;
    meta.is_refused = false;
    meta.inviter_device_id = inviter;
    meta.inviter_x25519 = token.inviter_x25519;
    meta.updated_at = now;
    room.save(meta);
    // Someone already known keeps the stored key, name and role; the token fills in only a missing
    // member.
    if (!room.member(inviter)) {
      room.save({.device_id = inviter,
                 .principal_id = inviter,
                 .x25519_pub = token.inviter_x25519,
                 .display_name = "Owner",
                 .role = founder ? MemberRole::owner : MemberRole::admin});
    }
    if (!room.member(device)) {
      room.save({.device_id = device,
                 .principal_id = device,
                 .x25519_pub = room.identity.x25519_public_b64u(),
                 .display_name = name});
    }
    room.database.run(
        "INSERT OR REPLACE INTO pending_joins "
        "(room_id, inviter_device_id, join_request_json, created_at) VALUES (?, ?, ?, ?)",
        token.room_id, inviter,
        write_record(JoinRequest::create_signed(room.identity, token, name)), now);
    return room_summary(room);
  });
}

// Gives nothing when no request is stored. Otherwise it is the one prepare_join signed, so sending
// it again names the same invitation.
std::optional<JoinRequest> pending_join(RoomJournal& room) {
  Query row(room.database, "SELECT join_request_json FROM pending_joins WHERE room_id = ?",
            room.room_id);
  return row.next() ? std::optional(parse_record<JoinRequest>(row.text(0))) : std::nullopt;
}

void admit(Rooms& rooms, const std::string& room_id, const JoinRequest& request) {
  in_room_terms([&] { request.verify(); });
  if (request.room_id != room_id) {
    throw RoomError(invalid_invite, "join request room_id mismatch");
  }
  rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    const auto me = room.member(room.device_id());
    if (!me) throw RoomError(denied, "local device is not a room member");
    if (!me->is_staff()) {
      throw RoomError(denied, "only active owner/admin can approve join requests");
    }
    const std::int64_t now = unix_seconds();
    const Invite invite = find_invite(room, request.invite_id);
    check_invite(invite, request, room.device_id(), now);
    // Has to come before anything below changes the room, or each repeat would open another epoch.
    if (invite.consumed_by) return repeat_answer(room, invite, request);

    const std::string& joiner = request.joiner_device_id;
    // Who was removed needs a new invitation, not one that he has kept.
    if (const auto known = room.member(joiner);
        known && !known->active && invite.issued_epoch < known->removed_epoch.value_or(0)) {
      // An invitation from epoch 3 is no use to somebody removed in epoch 5, while one from epoch
      // 5 or later is. A missing removal epoch counts as 0, which refuses nobody.
      throw RoomError(invalid_invite, "invite has been revoked");
    }
    std::vector<EpochKeyEntry> keys;
    if (invite.share_history) {
      room.epoch_key(meta.current_epoch);  // which has to be there
      keys = room.epoch_keys();
    } else {
      // A fresh key keeps earlier messages closed to the joiner: in a room at epoch 4 this opens
      // epoch 5, and the joiner gets the key of 5 alone.
      const std::string key{new_device_secret()};
      room.put_epoch_key(++meta.current_epoch, key, room.device_id());
      meta.updated_at = now;
      room.save(meta);
      keys = {{meta.current_epoch, to_base64url(key)}};
    }
    const std::uint64_t epoch = meta.current_epoch;
    const MemberRecord member{.device_id = joiner,
                              .principal_id = joiner,
                              .x25519_pub = request.joiner_x25519,
                              .display_name = free_name(room, joiner, request.display_name),
                              .joined_epoch = epoch};
    // Saved before the snapshot below is taken, so that the joiner is in it.
    room.save(member);
    WrappedRoomKeys wrapped{.room_id = room_id,
                            .current_epoch = epoch,
                            .keys = std::move(keys),
                            .routing_generation = meta.routing_generation,
                            .members_snapshot = member_snapshot(room)};
    // The other members lack the key of the new epoch. They are served before the routing key is
    // filled in, so only the joiner's envelope carries it; with shared history the epoch stays the
    // same and they need nothing.
    if (!invite.share_history) deliver_keys_to_others(room, wrapped, joiner);
    wrapped.routing_key_b64u = meta.routing_key_b64u;
    deliver_keys(room, joiner, request.joiner_x25519, wrapped);
    const SignedRoomEnvelope event =
        tell_of_member(room, MemberUpdateAction::joined, member, epoch, epoch);
    // Runs after deliver_keys because it copies the envelope from pending_key_deliveries. Without
    // that row the copy would be null, and repeat_answer would refuse a retry.
    room.database.run(
        "UPDATE pending_invites SET consumed_by = ?1, consumed_at = ?2, admission_epoch = ?3, "
        "admission_event_json = ?4, admission_key_envelope_json = (SELECT key_envelope_json FROM "
        "pending_key_deliveries WHERE recipient_device_id = ?1 AND epoch = ?3) "
        "WHERE invite_nonce = ?5",
        joiner, now, epoch, write_record(event), request.invite_id);
    // A joiner without history can't read a description from an earlier epoch, so the room is
    // described again unless this epoch already has one.
    if (!is_described(room, epoch)) announce_meta(room, meta);
  });
}

}  // namespace brask
