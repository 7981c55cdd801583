#include "rooms/store/room_sync.h"

#include <algorithm>

#include "base/text/trim.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

constexpr std::string_view kDeferredNumbers =
    "SELECT json_extract(raw_envelope_json, '$.senderDeviceId') AS sender, "
    "json_extract(raw_envelope_json, '$.senderSeq') AS seq FROM deferred_envelopes "
    "ORDER BY sender, seq";

// Nothing for a text that is none any more.
std::optional<SignedRoomEnvelope> envelope_in(const std::string& text) {
  try {
    return parse_record<SignedRoomEnvelope>(text);
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

std::uint64_t seq_in(Query& row, int column) {
  return static_cast<std::uint64_t>(std::max<std::int64_t>(row.integer(column), 0));
}

}  // namespace

SyncVector sync_vector(RoomJournal& room) {
  SyncVector vector;
  for (Query row(room.database, "SELECT sender_device_id, sender_seq FROM events ORDER BY 1, 2");
       row.next();) {
    vector.observe(row.text(0), seq_in(row, 1));
  }
  for (Query row(room.database, kDeferredNumbers); row.next();) {
    vector.observe(row.text(0), seq_in(row, 1));
  }
  return vector;
}

MissingEnvelopes missing_envelopes(RoomJournal& room, const SyncVector& theirs, std::size_t budget,
                                   const std::optional<std::string>& cursor) {
  constexpr std::size_t kLeast = 4096, kMost = 1024 * 1024, kFrame = 512, kBetween = 2;
  budget = std::clamp(budget, kLeast, kMost);
  MissingEnvelopes page;
  // The index alone tells whether anything is missing, which is rare.
  bool lacks_any = false;
  for (Query row(room.database, "SELECT sender_device_id, sender_seq FROM events");
       !lacks_any && row.next();) {
    lacks_any = theirs.is_missing(row.text(0), seq_in(row, 1));
  }
  if (!lacks_any) return page;

  const std::size_t middle = cursor ? cursor->find('|') : std::string::npos;
  const std::string after = middle == std::string::npos ? "" : cursor->substr(0, middle);
  const std::string after_id = middle == std::string::npos ? "" : cursor->substr(middle + 1);
  std::string place;
  std::size_t used = kFrame;
  for (Query row(room.database,
                 "SELECT sender_device_id, sender_seq, hlc, event_id, rowid FROM events "
                 "WHERE (hlc, event_id) > (?, ?) ORDER BY hlc, event_id",
                 after, after_id);
       row.next();) {
    if (!theirs.is_missing(row.text(0), seq_in(row, 1))) continue;
    Query text(room.database, "SELECT raw_envelope_json FROM events WHERE rowid = ?",
               row.integer(4));
    if (!text.next()) continue;
    const std::string raw = text.text(0);
    const std::size_t cost = raw.size() + kBetween;
    if (used + cost > budget && !page.envelopes.empty()) {
      page.next_cursor = place;
      page.has_more = true;
      return page;
    }
    if (raw.size() > kMost - kFrame - kBetween) continue;  // it would never fit
    auto envelope = envelope_in(raw);
    if (!envelope) continue;
    place = row.text(2) + "|" + row.text(3);
    page.envelopes.push_back(*std::move(envelope));
    used += cost;
  }
  return page;
}

bool defer_envelope(RoomJournal& room, const SignedRoomEnvelope& envelope,
                    std::optional<std::uint64_t> spool_seq) {
  constexpr std::int64_t kMost = 64 * 1024 * 1024;
  const auto size =
      room.database.number("SELECT SUM(length(raw_envelope_json)) FROM deferred_envelopes");
  const std::string raw = write_record(envelope);
  if (size.value_or(0) + static_cast<std::int64_t>(raw.size()) > kMost) return false;
  room.database.run(
      "INSERT OR IGNORE INTO deferred_envelopes "
      "(event_id, epoch, raw_envelope_json, spool_seq, received_at) VALUES (?, ?, ?, ?, ?)",
      envelope.event_id, envelope.epoch, raw, spool_seq, unix_seconds());
  return true;
}

std::vector<DeferredEnvelope> deferred_envelopes(RoomJournal& room, std::uint64_t epoch) {
  std::vector<DeferredEnvelope> all;
  for (Query row(room.database,
                 "SELECT event_id, raw_envelope_json FROM deferred_envelopes WHERE epoch <= ? "
                 "ORDER BY epoch, json_extract(raw_envelope_json, '$.hlc')",
                 epoch);
       row.next();) {
    if (auto envelope = envelope_in(row.text(1))) {
      all.push_back({row.text(0), *std::move(envelope)});
    }
  }
  return all;
}

void drop_deferred_envelope(RoomJournal& room, const std::string& event_id) {
  room.database.run("DELETE FROM deferred_envelopes WHERE event_id = ?", event_id);
}

std::vector<SignedRoomEnvelope> pending_broadcasts(RoomJournal& room) {
  std::vector<SignedRoomEnvelope> pending;
  for (Query row(room.database, "SELECT envelope FROM pending_broadcasts ORDER BY rowid");
       row.next();) {
    if (auto envelope = envelope_in(row.text(0))) pending.push_back(*std::move(envelope));
  }
  return pending;
}

void drop_pending_broadcast(RoomJournal& room, const std::string& event_id) {
  room.database.run("DELETE FROM pending_broadcasts WHERE event_id = ?", event_id);
}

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
  room.database.run(
      "UPDATE room_meta SET relay_generation = ?1, last_spool_seq = 0 "
      "WHERE id = 1 AND relay_generation IS NOT ?1",
      relay_generation);
}

}  // namespace brask
