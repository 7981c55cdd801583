#include "rooms/messages/chat_messages.h"

#include <algorithm>

#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "rooms/members/room_keys.h"
#include "rooms/members/room_life.h"
#include "rooms/protocol/room_ids.h"
#include "rooms/store/room_sync.h"

namespace brask {

namespace {

using enum RoomError::Kind;

// Changes a room only as its sender may.
class Effects {
 public:
  Effects(RoomJournal& room, RoomMetaRecord& meta, const MemberRecord& sender,
          const SignedRoomEnvelope& envelope)
      : room_(room),
        meta_(meta),
        sender_(sender),
        epoch_(envelope.epoch),
        sender_seq_(envelope.sender_seq),
        hlc_(HlcTimestamp::parse(envelope.hlc).text()) {}

  void apply(const RoomMetaPayload& it) {
    if (!sender_.is_staff()) return;
    meta_.name = it.name;
    meta_.description = it.description;
    meta_.project_slug = it.project_slug;
    if (it.git_collab) meta_.git_collab = it.git_collab;
    meta_.updated_at = unix_seconds();
    room_.save(meta_);
  }

  // True when a member was removed.
  bool apply(const MemberUpdatePayload& it) {
    if (!sender_.active) return false;
    const auto target = room_.member(it.device_id);
    if (it.action == MemberUpdateAction::updated) {
      update(it, target);
      return false;
    }
    if (!sender_.is_staff() ||
        (sender_.role == MemberRole::admin && target && target->role == MemberRole::owner)) {
      return false;
    }
    MemberRecord member = target.value_or(MemberRecord{
        .device_id = it.device_id, .principal_id = it.device_id, .display_name = "Member"});
    const bool has_to_go =
        it.action == MemberUpdateAction::removed && !has_come_back(it.device_id) && !is_back(it);
    if (has_to_go) {
      remove(it, std::move(member), target.has_value());
    } else if (it.action != MemberUpdateAction::removed) {
      admit(it, std::move(member), target.has_value());
    }
    if (new_epoch(it) > meta_.current_epoch) {
      meta_.current_epoch = new_epoch(it);
      meta_.updated_at = unix_seconds();
      room_.save(meta_);
    }
    return has_to_go;
  }

 private:
  // 0 for none. Without its key nobody could say anything in it, and nobody would ever come back
  // who was removed for it.
  std::uint64_t new_epoch(const MemberUpdatePayload& it) const {
    return it.new_epoch && room_.find_epoch_key(*it.new_epoch) ? *it.new_epoch : 0;
  }

  void admit(const MemberUpdatePayload& it, MemberRecord member, bool known) {
    const bool from_owner = sender_.role == MemberRole::owner;
    if (it.role == MemberRole::member || from_owner) member.role = it.role;
    if (it.device_id == room_.device_id()) member.mounted_agents = room_.local_agents();
    member.principal_id = it.principal_id.value_or(member.principal_id);
    member.x25519_pub = it.x25519_pub.value_or(member.x25519_pub);
    member.display_name = it.display_name.value_or(member.display_name);
    if (!known || !member.active) member.joined_epoch = epoch_;
    member.active = true;
    member.removed_epoch.reset();
    room_.save(member);
  }

  void update(const MemberUpdatePayload& it, const std::optional<MemberRecord>& target) {
    const bool self = it.device_id == sender_.device_id;
    if ((!self && !sender_.is_staff()) || !target || !target->active) return;
    if (self && has_said_more()) return;
    MemberRecord member = *target;
    if (it.device_id == room_.device_id()) {
      member.mounted_agents = room_.local_agents();
    } else if (self) {
      member.mounted_agents = it.mounted_agents;
      for (MountedAgentInfo& agent : member.mounted_agents) agent.principal_id = sender_.device_id;
    }
    if (self && !is_blank(it.display_name.value_or(""))) {
      member.display_name = free_name(room_, it.device_id, *it.display_name);
    }
    if (!self && sender_.role == MemberRole::owner) member.role = it.role;
    room_.save(member);
  }

  // Events come in any order. The last word of a member on himself holds.
  bool has_said_more() const {
    return room_.database
        .number(
            "SELECT 1 FROM events WHERE sender_device_id = ?1 AND sender_seq > ?2 "
            "AND kind = ?3 "
            "AND json_extract(decrypted_payload_json, '$.data.action') = 'updated' "
            "AND json_extract(decrypted_payload_json, '$.data.deviceId') = ?1 LIMIT 1",
            sender_.device_id, sender_seq_, MemberUpdatePayload::kind)
        .has_value();
  }

  // Whether the room has let him in again since, which was heard first. Who has to go leaves with
  // an epoch: what was said in one before it came earlier, whatever the clocks say.
  bool has_come_back(const std::string& device_id) const {
    return room_.database
        .number(
            "SELECT 1 FROM staff_events WHERE kind = ? AND epoch >= ? AND hlc > ? "
            "AND json_extract(decrypted_payload_json, '$.data.action') = 'joined' "
            "AND json_extract(decrypted_payload_json, '$.data.deviceId') = ? LIMIT 1",
            MemberUpdatePayload::kind, epoch_, hlc_, device_id)
        .has_value();
  }

  // The keys have told this device that it belongs to the room again, before it hears that it had
  // to go.
  bool is_back(const MemberUpdatePayload& it) const {
    const auto me = room_.member(room_.device_id());
    return it.device_id == room_.device_id() && me && me->active && it.new_epoch &&
           me->joined_epoch >= *it.new_epoch;
  }

  void remove(const MemberUpdatePayload& it, MemberRecord member, bool known) {
    if (!known && it.display_name) member.display_name = *it.display_name;
    expel(room_, std::move(member), std::max(epoch_, new_epoch(it)));
  }

  RoomJournal& room_;
  RoomMetaRecord& meta_;
  const MemberRecord& sender_;
  const std::uint64_t epoch_, sender_seq_;
  const std::string hlc_;
};

// Whether the sender was removed before that, in the order of the room. Who had to go still has the
// keys of the epochs before, and a relay may let him write on in those.
bool follows_removal(RoomJournal& room, const SignedRoomEnvelope& envelope) {
  return room.database
             .number(
                 "SELECT MAX(hlc) < ? FROM staff_events WHERE kind = ? "
                 "AND json_extract(decrypted_payload_json, '$.data.action') = 'removed' "
                 "AND json_extract(decrypted_payload_json, '$.data.deviceId') = ?",
                 HlcTimestamp::parse(envelope.hlc).text(), MemberUpdatePayload::kind,
                 envelope.sender_device_id)
             .value_or(0) != 0;
}

// Whether an event from before the room got its present key changes something still. Of the others
// only those who had to go count, since this device may have come later than that: what they said
// before is worth reading, and only this event tells that they were members.
bool counts_late(RoomJournal& room, const MemberRecord& sender, std::uint64_t epoch,
                 const MemberUpdatePayload& update) {
  if (update.action == MemberUpdateAction::removed) {
    const auto target = room.member(update.device_id);
    return !target || (!target->active && target->removed_epoch.value_or(0) < epoch);
  }
  return update.action == MemberUpdateAction::updated && update.device_id == sender.device_id &&
         sender.belongs_since(epoch);
}

// Whoever speaks may choose a name for it. The one by which the room knows him, or his agent,
// stands before that: so nobody speaks in the name of another.
void name_sender(RoomEventPayload& payload, const MemberRecord& sender) {
  const auto message = payload.as<ChatMessagePayload>();
  if (!message || is_blank(message->sender_display_name.value_or(""))) return;
  const auto agent = std::ranges::find(sender.mounted_agents, message->sender_agent_id,
                                       &MountedAgentInfo::room_agent_id);
  const bool is_agent =
      message->sender_role == SenderRole::agent && agent != sender.mounted_agents.end();
  const std::string& known = is_agent ? agent->display_name : sender.display_name;
  const std::string_view chosen = trim(*message->sender_display_name);
  if (is_blank(known) || chosen == trim(known)) return;
  payload.data.set("senderDisplayName", known + " (" + std::string(chosen) + ")");
}

IngestOutcome ingest(RoomJournal& room, const SignedRoomEnvelope& envelope, bool owner_online) {
  RoomMetaRecord meta = room.meta();
  if (meta.status == RoomLifecycleStatus::left) {
    throw RoomError(invalid_state, "refusing to ingest event into a room the host has left");
  }
  const auto key = room.find_epoch_key(envelope.epoch);
  if (!key) {
    const auto me = room.member(room.device_id());
    return {.deferred = true, .lacks_key = me && me->belongs_since(envelope.epoch)};
  }
  RoomEventPayload payload = open_room_event(*key, envelope);
  const auto sender = room.member(envelope.sender_device_id);
  if (!sender) return {.deferred = true};
  name_sender(payload, *sender);
  const bool is_late = envelope.epoch < meta.current_epoch;
  const bool was_gone = !sender->active && sender->removed_epoch.value_or(0) <= envelope.epoch;
  // He had the key: he must have come back, and gone again, which has yet to be heard.
  if (was_gone && is_late) return {.deferred = true};
  if (was_gone || (!sender->active && follows_removal(room, envelope))) {
    throw RoomError(not_a_member, "'" + envelope.sender_device_id +
                                      "' is not an active member of room '" + room.room_id +
                                      "' at epoch " + std::to_string(envelope.epoch));
  }
  const auto here = room.insert_event(envelope, payload);
  if (!here) return {};

  IngestOutcome outcome{.news = RoomNews{.item = TimelineItem::of(*here, payload)}};
  if (!payload.is_understood()) return outcome;
  Effects effects(room, meta, *sender, envelope);
  if (const auto it = payload.as<RoomMetaPayload>(); it && !is_late) effects.apply(*it);
  if (const auto it = payload.as<MemberUpdatePayload>();
      it && (!is_late || counts_late(room, *sender, envelope.epoch, *it))) {
    if (effects.apply(*it)) outcome.news->removed = it->device_id;
    outcome.may_free_others = !is_late || it->action == MemberUpdateAction::removed;
  }
  // What this device has said itself was settled then, though it may have forgotten that.
  if (const auto it = payload.as<ChatMessagePayload>();
      it && envelope.sender_device_id != room.device_id()) {
    outcome.news->has_mentions = trigger_mentions(room, *here, *it, owner_online) > 0;
  }
  return outcome;
}

RoomNews post(RoomJournal& room, ChatMessagePayload message, bool owner_online,
              std::string event_id, std::optional<std::uint64_t> epoch = {}) {
  const RoomMetaRecord meta = room.meta();
  if (meta.status != RoomLifecycleStatus::active) {
    throw RoomError(invalid_state, "cannot post chat message to a room that is not active");
  }
  const MemberRecord me = require_hearing(room, meta);
  if (!message.sender_display_name) message.sender_display_name = me.display_name;
  const auto payload = RoomEventPayload::of(message);
  const SignedRoomEnvelope envelope =
      room.author(epoch.value_or(meta.current_epoch), payload, std::move(event_id));
  const bool has_mentions = trigger_mentions(room, envelope, message, owner_online) > 0;
  return {.item = TimelineItem::of(envelope, payload), .has_mentions = has_mentions};
}

void check_body(const ChatMessagePayload& message) {
  constexpr std::size_t kMost = 256 * 1024;
  if (is_blank(message.body_markdown)) {
    throw RoomError(invalid_state, "message body must not be empty");
  }
  if (message.body_markdown.size() > kMost) {
    throw RoomError(invalid_state, "message body exceeds maximum size of 262144 bytes");
  }
}

// Whether the room has judged an event that had to wait. The others still have it: it doesn't count
// as known here any more, so it is asked for again, and judged anew.
bool is_refused(const RoomError& error) {
  return error.kind == protocol || error.kind == not_a_member || error.kind == invalid_state;
}

}  // namespace

RoomNews post_message(Rooms& rooms, const std::string& room_id, ChatMessagePayload message,
                      bool owner_online) {
  check_body(message);
  return rooms.in(room_id, [&](RoomJournal& room) {
    return post(room, std::move(message), owner_online, RoomJournal::new_event_id());
  });
}

RoomError not_authorized(const std::string& room_agent_id, const std::string& room_id) {
  return {denied, "mounted agent '" + room_agent_id + "' is not locally authorized in room '" +
                      room_id + "'"};
}

RoomNews post_agent_message(Rooms& rooms, const std::string& room_id,
                            const std::string& room_agent_id, ChatMessagePayload message,
                            bool owner_online, std::string event_id) {
  message.sender_role = SenderRole::agent;
  message.sender_agent_id = room_agent_id;
  return rooms.in(room_id, [&](RoomJournal& room) {
    const auto agent = room.local_agent(room_agent_id);
    if (!agent) throw not_authorized(room_agent_id, room_id);
    check_body(message);
    message.sender_display_name = agent->display_name;
    const auto asked_in = room.database.number("SELECT epoch FROM events WHERE event_id = ?",
                                               message.reply_to_event_id);
    std::optional<std::uint64_t> epoch;
    if (asked_in) epoch = address_answer(room, at_least(0, *asked_in), message);
    return post(room, std::move(message), owner_online, std::move(event_id), epoch);
  });
}

IngestOutcome ingest_envelope(Rooms& rooms, const std::string& room_id,
                              const SignedRoomEnvelope& envelope, bool owner_online,
                              std::optional<std::uint64_t> spool_seq) {
  in_room_terms([&] {
    if (envelope.room_id != room_id) {
      throw CollabProtocolError("Room mismatch: expected '" + room_id + "', got '" +
                                envelope.room_id + "'");
    }
    verify_envelope_signature(envelope);
  });
  return rooms.in(room_id, [&](RoomJournal& room) {
    if (envelope.sender_device_id == room.device_id()) room.free_number_of(envelope);
    IngestOutcome outcome = ingest(room, envelope, owner_online);
    if (outcome.deferred && !defer_envelope(room, envelope, spool_seq)) {
      throw RoomError(invalid_state, "too many events wait for their keys");
    }
    return outcome;
  });
}

std::vector<RoomNews> replay_deferred(Rooms& rooms, const std::string& room_id, bool owner_online) {
  std::vector<RoomNews> news;
  for (bool goes_on = true; goes_on;) {
    goes_on = false;
    const auto waiting = rooms.read(room_id, deferred_envelopes);
    for (const auto& [event_id, envelope] : waiting) {
      try {
        auto outcome = rooms.in(room_id, [&](RoomJournal& room) {
          IngestOutcome outcome = ingest(room, envelope, owner_online);
          if (!outcome.deferred) drop_deferred_envelope(room, event_id);
          return outcome;
        });
        if (!outcome.news) continue;
        goes_on = true;
        news.push_back(*std::move(outcome.news));
      } catch (const RoomError& error) {
        if (!is_refused(error)) continue;
        rooms.in(room_id, [&](RoomJournal& room) { drop_deferred_envelope(room, event_id); });
      }
    }
  }
  return news;
}

}  // namespace brask
