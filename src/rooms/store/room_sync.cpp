/*
 * Works out which events of a room are here and which another device lacks, and keeps what waits
 * for a key, a sender's admission or the relay. A sync vector is built from the numbers of stored
 * and waiting events; missing_envelopes takes another device's vector and pages through the
 * difference. Deferred events enter through defer_envelope, are listed by deferred_envelopes and
 * stay until drop_deferred_envelope. These three share room.waiting, a cached sum that is counted
 * on demand and cleared when it may be out of date.
 */
#include "rooms/store/room_sync.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/sqlite/columns.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

// Nothing when the event is damaged.
std::optional<SignedRoomEnvelope> envelope_in(Query& row, int column) {
  return column_as<std::optional<SignedRoomEnvelope>>(row, column);
}

// Where an event stands in the room's order.
struct Place {
  // Compared in this order: hlc, then event_id, then row. It has to agree with the ORDER BY in
  // missing_envelopes, as a cursor from one way of paging may be continued by the other.
  std::string hlc, event_id;
  std::int64_t row = 0;
  auto operator<=>(const Place&) const = default;
};

// The events that somebody lacks, in their order. Nothing when there are many. The index of numbers
// alone tells them from the others.
std::optional<std::vector<Place>> few_missing(RoomJournal& room, const SyncVector& theirs) {
  constexpr std::size_t kFew = 1000;
  std::vector<std::int64_t> rows;
  for (Query row(room.database, "SELECT sender_device_id, sender_seq, rowid FROM events");
       row.next();) {
    if (!theirs.is_missing(row.text(0), at_least(0, row.integer(1)))) continue;
    if (rows.size() == kFew) return std::nullopt;
    rows.push_back(row.integer(2));
  }
  std::vector<Place> places;
  for (const std::int64_t it : rows) {
    Query row(room.database, "SELECT hlc, event_id FROM events WHERE rowid = ?", it);
    if (row.next()) places.push_back({row.text(0), row.text(1), it});
  }
  std::ranges::sort(places);
  return places;
}

// A sum over no rows is NULL, hence the zeros. A member who is no longer active counts as a
// stranger, just as in defer_envelope.
RoomJournal::WaitingBytes count_waiting(RoomJournal& room) {
  Query row(room.database,
            "SELECT SUM(length(raw_envelope_json)), SUM(length(raw_envelope_json)) FILTER "
            "(WHERE sender NOT IN (SELECT device_id FROM members WHERE active = 1)) "
            "FROM waiting_envelopes");
  row.next();
  return {row.optional_integer(0).value_or(0), row.optional_integer(1).value_or(0)};
}

// Up to which number this device's events have come back from others. Nothing when it has said
// nothing since that is noted.
std::optional<std::uint64_t> own_seq_heard(RoomJournal& room) {
  const auto seq = room.database.number("SELECT own_seq_heard FROM room_meta WHERE id = 1");
  return seq ? std::optional(at_least(0, *seq)) : std::nullopt;
}

}  // namespace

SyncVector sync_vector(RoomJournal& room) {
  SyncVector vector;
  for (Query row(room.database,
                 "SELECT sender_device_id, sender_seq FROM events "
                 "UNION ALL SELECT sender, seq FROM waiting_envelopes ORDER BY 1, 2");
       row.next();) {
    vector.observe(row.text(0), at_least(0, row.integer(1)));
  }
  return vector;
}

SyncVector vector_for_others(RoomJournal& room) {
  SyncVector vector = sync_vector(room);
  const auto heard = own_seq_heard(room);
  const auto own = vector.cursors.find(room.device_id());
  if (heard && own != vector.cursors.end()) {
    // With own events up to 9 here and 6 heard, others are told 6, so 7 to 9 count as missing and
    // can come back. Numbers noted above the cursor have to go too, or they would still count as
    // received.
    own->second = std::min(own->second, *heard);
    vector.received_above.erase(room.device_id());
  }
  return vector;
}

bool may_have_others_of_ours(RoomJournal& room, const SyncVector& theirs) {
  const auto heard = own_seq_heard(room);
  const auto own = theirs.cursors.find(room.device_id());
  return heard && own != theirs.cursors.end() && own->second > *heard;
}

void record_own_seq(RoomJournal& room, std::uint64_t seq) {
  // In SQLite, MAX of several values is NULL when one of them is. So a room without a noted number
  // stays without one, and a noted number never falls here.
  room.database.run("UPDATE room_meta SET own_seq_heard = MAX(own_seq_heard, ?) WHERE id = 1", seq);
}

MissingEnvelopes missing_envelopes(RoomJournal& room, const SyncVector& theirs, std::size_t budget,
                                   const std::optional<std::string>& cursor) {
  constexpr std::size_t kLeast = 4096, kMost = 1024 * 1024, kFrame = 512, kBetween = 2;
  budget = std::clamp(budget, kLeast, kMost);
  MissingEnvelopes page;
  // Stays empty when there is no cursor or it has no '|'; the page then starts with the oldest
  // event.
  Place after;
  if (const std::size_t middle = cursor ? cursor->find('|') : std::string::npos;
      middle != std::string::npos) {
    after = {cursor->substr(0, middle), cursor->substr(middle + 1), 0};
  }
  std::size_t used = kFrame;
  // False when the page is full.
  const auto add = [&](const Place& place) {
    Query text(room.database, "SELECT raw_envelope_json FROM events WHERE rowid = ?", place.row);
    if (!text.next()) return true;
    const std::size_t cost = text.text(0).size() + kBetween;
    if (cost > kMost - kFrame) return true;  // it would never fit
    // The first event goes out even over budget, so that the cursor can move on. With a budget of
    // 4096, a first event of 5000 bytes makes used 512 + 5002 = 5514, and the next one that could
    // be sent sets has_more.
    if (used + cost > budget && !page.envelopes.empty()) {
      page.has_more = true;
      return false;
    }
    auto envelope = envelope_in(text, 0);
    if (!envelope) return true;
    page.next_cursor = place.hlc + "|" + place.event_id;
    page.envelopes.push_back(*std::move(envelope));
    used += cost;
    return true;
  };

  if (const auto places = few_missing(room, theirs)) {
    for (const Place& place : *places) {
      // The row is left out, since a cursor doesn't carry it. With after.row at 0, the last event
      // of the page before would come again.
      if (std::tie(place.hlc, place.event_id) > std::tie(after.hlc, after.event_id) &&
          !add(place)) {
        break;
      }
    }
  } else {
    for (Query row(room.database,
                   "SELECT sender_device_id, sender_seq, hlc, event_id, rowid FROM events "
                   "WHERE (hlc, event_id) > (?, ?) ORDER BY hlc, event_id",
                   after.hlc, after.event_id);
         row.next();) {
      if (theirs.is_missing(row.text(0), at_least(0, row.integer(1))) &&
          !add({row.text(2), row.text(3), row.integer(4)})) {
        break;
      }
    }
  }
  if (!page.has_more) page.next_cursor.reset();
  return page;
}

bool defer_envelope(RoomJournal& room, const SignedRoomEnvelope& envelope,
                    std::optional<std::uint64_t> spool_seq) {
  // Each stranger also takes a place in what this device asks others for, which has to get through.
  constexpr std::int64_t kMost = 64 * 1024 * 1024, kMostOfStrangers = 8 * 1024 * 1024;
  if (!room.waiting) room.waiting = count_waiting(room);
  const std::string raw = write_record(envelope);
  const auto size = static_cast<std::int64_t>(raw.size());
  const auto sender = room.member(envelope.sender_device_id);
  const std::int64_t of_stranger = sender && sender->active ? 0 : size;
  // This comes before the search for a duplicate, so an event that already waits is refused too
  // when there is no space left.
  if (room.waiting->all + size > kMost ||
      (of_stranger > 0 && room.waiting->of_strangers + of_stranger > kMostOfStrangers)) {
    return false;
  }
  // Somebody may have used the same id to keep this event out.
  std::string id = envelope.event_id;
  if (room.database.number(
          "SELECT 1 FROM deferred_envelopes WHERE event_id = ? AND raw_envelope_json <> ?", id,
          raw)) {
    // The hash gives the same id whenever the same text comes, so a repetition is ignored by the
    // insert instead of being kept twice.
    id = "evt_" + to_hex(sha256(raw));
  }
  if (room.database.run(
          "INSERT OR IGNORE INTO deferred_envelopes "
          "(event_id, epoch, raw_envelope_json, spool_seq, received_at) VALUES (?, ?, ?, ?, ?)",
          id, envelope.epoch, raw, spool_seq, unix_seconds()) > 0) {
    room.waiting->all += size;
    room.waiting->of_strangers += of_stranger;
  }
  return true;
}

std::vector<DeferredEnvelope> deferred_envelopes(RoomJournal& room) {
  room.waiting.reset();  // strangers may have become members
  std::vector<DeferredEnvelope> all;
  for (Query row(room.database,
                 "SELECT event_id, raw_envelope_json FROM waiting_envelopes "
                 "WHERE epoch IN (SELECT epoch FROM epoch_keys) ORDER BY epoch, hlc");
       row.next();) {
    if (auto envelope = envelope_in(row, 1)) {
      // The id is the row's and not the envelope's, as defer_envelope may have replaced it and
      // drop_deferred_envelope finds the row by it.
      all.push_back({row.text(0), *std::move(envelope)});
    }
  }
  return all;
}

void drop_deferred_envelope(RoomJournal& room, const std::string& event_id) {
  room.database.run("DELETE FROM deferred_envelopes WHERE event_id = ?", event_id);
  // The size of the deleted row isn't known here, so the next defer_envelope counts anew.
  room.waiting.reset();
}

std::vector<SignedRoomEnvelope> pending_broadcasts(RoomJournal& room) {
  std::vector<SignedRoomEnvelope> pending;
  for (Query row(room.database, "SELECT envelope FROM pending_broadcasts ORDER BY rowid");
       row.next();) {
    if (auto envelope = envelope_in(row, 0)) pending.push_back(*std::move(envelope));
  }
  return pending;
}

void drop_pending_broadcast(RoomJournal& room, const std::string& event_id,
                            const std::string& sig) {
  room.database.run(
      "DELETE FROM pending_broadcasts WHERE event_id = ? AND json_extract(envelope, '$.sig') = ?",
      event_id, sig);
}

// At 40 in generation "a", a call with "a" and 30 leaves 40, and one with "b" and 3 gives 3. An
// empty generation keeps the stored one, and the cursor can then only rise. Both CASEs see the row
// as it was before the update.
void record_spool_seq(RoomJournal& room, const std::string& relay_generation, std::uint64_t seq) {
  // A new generation replaces the cursor, however far it was.
  room.database.run(
      "UPDATE room_meta SET last_spool_seq = CASE WHEN ?1 = '' OR relay_generation IS ?1 "
      "THEN MAX(last_spool_seq, ?2) ELSE ?2 END, "
      "relay_generation = CASE WHEN ?1 = '' THEN relay_generation ELSE ?1 END WHERE id = 1",
      relay_generation, seq);
}

void observe_relay_generation(RoomJournal& room, const std::string& relay_generation) {
  if (is_blank(relay_generation)) return;
  // IS NOT also holds for a stored NULL, so the first generation to be seen sets the cursor to 0
  // as well. The same one again changes nothing.
  room.database.run(
      "UPDATE room_meta SET relay_generation = ?1, last_spool_seq = 0 "
      "WHERE id = 1 AND relay_generation IS NOT ?1",
      relay_generation);
}

}  // namespace brask
