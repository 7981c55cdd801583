/*
 * Creates, renames and leaves rooms, lists them, and writes the events by which the other members
 * learn of a change. A change runs inside one call of rooms.in or rooms.in_new, which hands a
 * RoomJournal to a lambda: that reads or builds the meta record, saves it and authors events from
 * it. The helpers that take a RoomJournal work within such a call, so that what they check and
 * what is saved belong to the same state. Input that can be judged by itself is refused with a
 * RoomError before any room is opened.
 */
#include "rooms/members/room_life.h"

#include <algorithm>
#include <tuple>

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "rooms/protocol/relay_access.h"

namespace brask {

namespace {

// Where the relay is. Whoever is invited has to get there as well.
std::string relay_url_in(const std::string& text) {
  std::string url(trim(text));
  // The text is trimmed before it is judged, so that the string which is checked is the very one
  // that gets stored and compared later.
  if (const auto fault = relay_url_fault(url); !fault.empty()) {
    throw RoomError(RoomError::Kind::invalid_state,
                    "'" + url + "' can't be the address of a relay: " + std::string(fault));
  }
  return url;
}

}  // namespace

// The event is authored in the meta's current epoch and repeats all four fields, also those that
// haven't changed. Relay URLs and the routing key aren't part of it.
void announce_meta(RoomJournal& room, const RoomMetaRecord& meta) {
  room.author(meta.current_epoch,
              RoomEventPayload::of(RoomMetaPayload{meta.name, meta.description, meta.project_slug,
                                                   meta.git_collab}));
}

// `epoch` is the one in which the event is authored, while `new_epoch` is merely something it
// says. For a plain update `new_epoch` stays empty; create_room gives 1 for both.
SignedRoomEnvelope tell_of_member(RoomJournal& room, MemberUpdateAction action,
                                  const MemberRecord& member, std::uint64_t epoch,
                                  std::optional<std::uint64_t> new_epoch) {
  return room.author(
      epoch, RoomEventPayload::of(MemberUpdatePayload{.action = action,
                                                      .device_id = member.device_id,
                                                      .principal_id = member.principal_id,
                                                      .x25519_pub = filled(member.x25519_pub),
                                                      .display_name = member.display_name,
                                                      .role = member.role,
                                                      .new_epoch = new_epoch,
                                                      .mounted_agents = member.mounted_agents}));
}

// Takes the record by value because it replaces the list of agents with the one the journal has
// now. What is saved and what is told come from the same copy, so the two agree.
void announce_agents(RoomJournal& room, const RoomMetaRecord& meta, MemberRecord me) {
  me.mounted_agents = room.local_agents();
  room.save(me);
  tell_of_member(room, MemberUpdateAction::updated, me, meta.current_epoch);
}

MemberRecord require_active_member(RoomJournal& room, const RoomMetaRecord& meta) {
  auto me = room.member(room.device_id());
  // leave_room doesn't save the member record, only the room's status. So it is the test of the
  // status that stops a device which has left, even if its record still says active.
  if (!me || !me->active || meta.status != RoomLifecycleStatus::active) {
    throw RoomError(RoomError::Kind::denied, "inactive membership");
  }
  return *std::move(me);
}

MemberRecord require_hearing(RoomJournal& room, const RoomMetaRecord& meta) {
  MemberRecord me = require_active_member(room, meta);
  // Asked after the membership, so that a device which has left hears of that and not of the
  // relay. persist_relay_url takes the refusal back when another relay is put first.
  if (meta.is_refused) {
    throw RoomError(RoomError::Kind::denied,
                    "The relay doesn't let this device into the room. If you were removed, ask for "
                    "a new invitation.");
  }
  return me;
}

// Names are compared without outer white space and without regard to case, and the device's own
// record is skipped so that it can keep its name. If others are called "Bob" and "bob 2", then "
// Bob " becomes "Bob 3".
std::string free_name(RoomJournal& room, const std::string& device_id, std::string_view wanted) {
  const std::vector<MemberRecord> members = room.members();
  std::string name(trim(wanted));
  const auto is_taken = [&](const MemberRecord& it) {
    return it.device_id != device_id && equal_ignoring_case(trim(it.display_name), name);
  };
  // is_taken sees `name` by reference and so tests each new try. The number is put behind the
  // wanted name and not behind the last try, which would give "Bob 2 3". No try repeats an earlier
  // one and the members are finite, so the loop ends.
  for (int number = 2; std::ranges::any_of(members, is_taken); ++number) {
    name = std::string(trim(wanted)) + " " + std::to_string(number);
  }
  return name;
}

std::vector<RoomSummaryView> list_rooms(Rooms& rooms) {
  std::vector<RoomSummaryView> all;
  for (const std::string& id : rooms.ids()) {
    try {
      all.push_back(rooms.read(id, room_summary));
    } catch (const RoomError&) {
      // One damaged room hides no other.
    }
  }
  // `a` and `b` are swapped for the time only: 200 comes before 100, and rooms of the same second
  // stand in the order of their ids, so that the list doesn't jump about.
  std::ranges::sort(all, [](const auto& a, const auto& b) {
    return std::tie(b.meta.updated_at, a.meta.room_id) <
           std::tie(a.meta.updated_at, b.meta.room_id);
  });
  return all;
}

RoomSummaryView create_room(Rooms& rooms, const CreateRoomInput& input) {
  // The default branch prefix takes 11 characters of the room's id: "rm_" and the eight that
  // follow, with which the device id begins if it is that long.
  constexpr std::size_t kPrefix = 11;
  const std::string name(trim(input.name));
  if (name.empty()) {
    throw RoomError(RoomError::Kind::invalid_state, "room name must not be empty");
  }
  std::vector<std::string> relay_urls;
  // Blank entries are dropped and not refused, and the limit counts what is left. A room without
  // any relay is allowed.
  for (const std::string& url : input.relay_urls) {
    if (!is_blank(url)) relay_urls.push_back(relay_url_in(url));
  }
  if (relay_urls.size() > kMostRelays) {
    throw RoomError(RoomError::Kind::invalid_state,
                    "a room has at most " + std::to_string(kMostRelays) + " relays");
  }
  const std::string device = rooms.identity.device_id();
  const std::string id = "rm_" + device + "_" + random_b64u(16);
  return rooms.in_new(id, [&](RoomJournal& room) {
    const std::int64_t now = unix_seconds();
    // The epoch isn't set here and so is the record's default, while the key and the joining below
    // say 1. Whoever changes one of them has to change the others.
    const RoomMetaRecord meta{
        .room_id = id,
        .name = name,
        .description = input.description,
        .project_slug = input.project_slug,
        .routing_key_b64u = to_base64url(derive_room_routing_key(id, new_device_secret())),
        .relay_urls = relay_urls,
        .git_collab = input.git_collab.value_or(
            GitCollabMetadata{.remote_name = "origin",
                              .branch_prefix = "collab/" + id.substr(0, kPrefix),
                              .default_branch = "main"}),
        .created_at = now,
        .updated_at = now};
    room.save(meta);
    // The key has to be there before the first event is authored in its epoch. It is a new secret,
    // not the one from which the routing key was derived.
    room.put_epoch_key(1, std::string(new_device_secret()), device);
    const std::string_view owner = trim(input.owner_display_name);
    const MemberRecord me{.device_id = device,
                          .principal_id = device,
                          .x25519_pub = rooms.identity.x25519_public_b64u(),
                          .display_name = std::string(owner.empty() ? "Owner" : owner),
                          .role = MemberRole::owner};
    room.save(me);
    announce_meta(room, meta);
    tell_of_member(room, MemberUpdateAction::joined, me, 1, 1);
    room.forget_unsent();  // nobody else is there yet: who joins asks for it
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
    // The role is checked inside the change, on the same state that is then saved. The owner or an
    // admin may rename, but only while membership and room are active.
    if (!require_active_member(room, meta).is_staff()) {
      throw RoomError(RoomError::Kind::denied, "only room owner or admin can rename the room");
    }
    meta.name = wanted;
    // No description leaves the old one as it is; an empty one clears it.
    if (description) meta.description = trim(*description);
    meta.updated_at = unix_seconds();
    room.save(meta);
    announce_meta(room, meta);
    return room_summary(room);
  });
}

RoomSummaryView leave_room(Rooms& rooms, const std::string& room_id) {
  return rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    auto me = room.member(room.device_id());
    // Only the farewell depends on this. Without an active membership, or without the key of the
    // current epoch in which it would be authored, the device leaves silently, and the rest below
    // happens all the same.
    if (meta.status == RoomLifecycleStatus::active && me && me->active &&
        room.find_epoch_key(meta.current_epoch)) {
      // This is a copy that is never saved: the others are told of a member without key and
      // agents, while the record on this device stays as it was.
      me->x25519_pub.clear();
      me->mounted_agents.clear();
      tell_of_member(room, MemberUpdateAction::updated, *me, meta.current_epoch);
    }
    meta.status = RoomLifecycleStatus::left;
    meta.updated_at = unix_seconds();
    room.save(meta);
    room.end_joining();
    room.revoke_mentions();
    return room_summary(room);
  });
}

std::string persist_relay_url(Rooms& rooms, const std::string& room_id, const std::string& url) {
  std::string wanted = relay_url_in(url);
  rooms.in(room_id, [&](RoomJournal& room) {
    RoomMetaRecord meta = room.meta();
    // Nothing is saved when the URL is first already, so a refusal by that relay stands and the
    // room doesn't move up in the list.
    if (!meta.relay_urls.empty() && meta.relay_urls.front() == wanted) return;
    // A known URL moves to the front and doesn't stand there twice: from [a, b], wanting b gives
    // [b, a].
    std::erase(meta.relay_urls, wanted);
    meta.relay_urls.insert(meta.relay_urls.begin(), wanted);
    meta.is_refused = false;  // that was another relay
    meta.updated_at = unix_seconds();
    room.save(meta);
  });
  return wanted;
}

}  // namespace brask
