/*
 * Keeps one room in an SQLite database: its settings, epoch keys, members, events and what waits
 * to be sent. Opening it creates or updates the tables; later calls share that connection, the
 * seal for secret columns and the identity of this device. A new event goes through author, which
 * gathers the latest heads, the next number and the next clock value, seals them, stores the
 * result with insert_event and queues it for sending. insert_event takes events of other devices
 * too, drops repeats and settles their place in time. The key of an epoch has to be stored before
 * author can use that epoch.
 */
#include "rooms/store/room_journal.h"

#include "base/crypto/encoding.h"
#include "base/crypto/mac.h"
#include "base/crypto/random.h"
#include "base/sqlite/columns.h"
#include "base/sqlite/schema.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "rooms/protocol/room_clock.h"
#include "rooms/protocol/room_ids.h"
#include "rooms/store/room_error.h"
#include "rooms/store/room_view.h"

namespace brask {

namespace {

// Secrets are sealed: routing_key_b64u, key_b64u and invite_secret_b64u.
constexpr const char* kSchema = R"(
PRAGMA journal_mode = WAL;
PRAGMA synchronous = NORMAL;
PRAGMA foreign_keys = ON;
CREATE TABLE IF NOT EXISTS room_meta (
  id INTEGER PRIMARY KEY CHECK (id = 1), room_id TEXT NOT NULL, name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '', project_slug TEXT,
  current_epoch INTEGER NOT NULL DEFAULT 1, routing_key_b64u TEXT NOT NULL,
  routing_generation INTEGER NOT NULL DEFAULT 1, relay_urls_json TEXT NOT NULL DEFAULT '[]',
  git_collab_json TEXT, status TEXT NOT NULL DEFAULT 'active', inviter_device_id TEXT,
  inviter_x25519 TEXT, last_spool_seq INTEGER NOT NULL DEFAULT 0, relay_generation TEXT,
  created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, own_seq_heard INTEGER);
CREATE TABLE IF NOT EXISTS epoch_keys (
  epoch INTEGER PRIMARY KEY, key_b64u TEXT NOT NULL, created_at INTEGER NOT NULL,
  created_by TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS members (
  device_id TEXT PRIMARY KEY, principal_id TEXT NOT NULL, x25519_pub TEXT NOT NULL DEFAULT '',
  display_name TEXT NOT NULL DEFAULT '', role_json TEXT NOT NULL DEFAULT '"member"',
  active INTEGER NOT NULL DEFAULT 1, joined_epoch INTEGER NOT NULL DEFAULT 1,
  removed_epoch INTEGER, mounted_agents_json TEXT NOT NULL DEFAULT '[]');
CREATE TABLE IF NOT EXISTS local_bindings (
  room_agent_id TEXT PRIMARY KEY, root TEXT, revision INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS local_rotations (
  id INTEGER PRIMARY KEY AUTOINCREMENT, old_tag TEXT NOT NULL, new_tag TEXT UNIQUE NOT NULL,
  rotation_seq INTEGER NOT NULL DEFAULT 0, revoked TEXT NOT NULL, event_json TEXT NOT NULL,
  confirmed INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS pending_broadcasts (
  event_id TEXT PRIMARY KEY, envelope TEXT NOT NULL, job_event TEXT, agent TEXT);
CREATE TABLE IF NOT EXISTS local_agent_grants (
  room_agent_id TEXT PRIMARY KEY, principal_id TEXT NOT NULL, assistant_id TEXT NOT NULL,
  display_name TEXT NOT NULL, engine_type TEXT NOT NULL DEFAULT 'standard',
  role_tags_json TEXT NOT NULL DEFAULT '[]', access_tier TEXT NOT NULL DEFAULT 'observe',
  offline_access_tier TEXT NOT NULL DEFAULT 'observe', priority INTEGER NOT NULL DEFAULT 100,
  allow_project_memory_read INTEGER NOT NULL DEFAULT 0, role_preset TEXT, endpoint_slug TEXT,
  updated_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS events (
  event_id TEXT PRIMARY KEY, room_id TEXT NOT NULL, epoch INTEGER NOT NULL,
  sender_device_id TEXT NOT NULL, sender_seq INTEGER NOT NULL, hlc TEXT NOT NULL,
  prev_heads_json TEXT NOT NULL DEFAULT '[]', raw_envelope_json TEXT NOT NULL,
  decrypted_payload_json TEXT NOT NULL, kind TEXT NOT NULL, thread_id TEXT,
  schema_version INTEGER NOT NULL DEFAULT 1, received_at INTEGER NOT NULL,
  UNIQUE(sender_device_id, sender_seq));
CREATE INDEX IF NOT EXISTS idx_events_hlc ON events(hlc, event_id);
CREATE INDEX IF NOT EXISTS idx_events_thread ON events(thread_id, hlc);
CREATE INDEX IF NOT EXISTS idx_events_kind ON events(kind, hlc);
CREATE TABLE IF NOT EXISTS pending_invites (
  invite_nonce TEXT PRIMARY KEY, invite_secret_b64u TEXT NOT NULL DEFAULT '',
  target_device_id TEXT, expires_at INTEGER NOT NULL, share_history INTEGER NOT NULL DEFAULT 1,
  consumed_by TEXT, consumed_at INTEGER, key_delivered_at INTEGER, admission_epoch INTEGER,
  admission_key_envelope_json TEXT, admission_event_json TEXT, revoked_at INTEGER,
  issued_epoch INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS pending_joins (
  room_id TEXT PRIMARY KEY, inviter_device_id TEXT NOT NULL, join_request_json TEXT NOT NULL,
  created_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS pending_key_deliveries (
  id INTEGER PRIMARY KEY AUTOINCREMENT, recipient_device_id TEXT NOT NULL,
  epoch INTEGER NOT NULL, key_envelope_json TEXT NOT NULL,
  envelope_digest TEXT NOT NULL DEFAULT '', created_at INTEGER NOT NULL, acked_at INTEGER,
  UNIQUE(recipient_device_id, epoch));
CREATE TABLE IF NOT EXISTS deferred_envelopes (
  event_id TEXT PRIMARY KEY, epoch INTEGER NOT NULL, raw_envelope_json TEXT NOT NULL,
  spool_seq INTEGER, received_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS mention_jobs (
  event_id TEXT NOT NULL, room_agent_id TEXT NOT NULL, payload_json TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending', created_at INTEGER NOT NULL, completed_at INTEGER,
  claim TEXT, lease_until INTEGER, PRIMARY KEY(event_id, room_agent_id));
CREATE TABLE IF NOT EXISTS agent_sessions (
  room_agent_id TEXT NOT NULL, thread_key TEXT NOT NULL, local_session_id TEXT NOT NULL,
  updated_at INTEGER NOT NULL, PRIMARY KEY(room_agent_id, thread_key));
)";

// A new column is one more line here, also for new files.
constexpr LaterColumn kLaterColumns[] = {
    {"mention_jobs", "claim", "TEXT"},
    {"mention_jobs", "lease_until", "INTEGER"},
    {"room_meta", "relay_generation", "TEXT"},
    {"room_meta", "routing_generation", "INTEGER NOT NULL DEFAULT 1"},
    {"room_meta", "own_seq_heard", "INTEGER"},
    {"pending_invites", "invite_secret_b64u", "TEXT NOT NULL DEFAULT ''"},
    {"pending_invites", "target_device_id", "TEXT"},
    {"pending_invites", "key_delivered_at", "INTEGER"},
    {"pending_invites", "admission_epoch", "INTEGER"},
    {"pending_invites", "admission_key_envelope_json", "TEXT"},
    {"pending_invites", "admission_event_json", "TEXT"},
    {"pending_invites", "revoked_at", "INTEGER"},
    {"pending_invites", "issued_epoch", "INTEGER NOT NULL DEFAULT 0"},
    {"pending_key_deliveries", "envelope_digest", "TEXT NOT NULL DEFAULT ''"},
    {"local_rotations", "rotation_seq", "INTEGER NOT NULL DEFAULT 0"},
    {"local_agent_grants", "role_preset", "TEXT"},
    {"local_agent_grants", "endpoint_slug", "TEXT"},
    {"room_meta", "is_refused", "INTEGER NOT NULL DEFAULT 0"}};

// waiting_envelopes is what waits to be readable, as far as it is an event at all. Anybody may have
// sent it, with numbers that are too large for the database. staff_events is what owners and admins
// have said: only they decide about the room and its members.
constexpr const char* kViews = R"(
CREATE TEMP VIEW waiting_envelopes AS SELECT * FROM (
  SELECT event_id, epoch, raw_envelope_json,
    CASE WHEN json_valid(raw_envelope_json)
      THEN json_extract(raw_envelope_json, '$.senderDeviceId') END AS sender,
    CASE WHEN json_valid(raw_envelope_json)
      THEN CAST(json_extract(raw_envelope_json, '$.senderSeq') AS INTEGER) END AS seq,
    CASE WHEN json_valid(raw_envelope_json)
      THEN json_extract(raw_envelope_json, '$.hlc') END AS hlc
  FROM main.deferred_envelopes) WHERE typeof(sender) = 'text' AND seq IS NOT NULL;
CREATE TEMP VIEW staff_events AS SELECT events.* FROM main.events AS events
  JOIN main.members ON device_id = sender_device_id WHERE role_json <> '"member"';
)";

// role_json is a JSON text, where other columns have a bare word.
struct MemberRow {
  MemberRecord member;
  Json role;

  // One list of columns serves the SELECT, the reading and the insert, so a column added here
  // takes part in all three.
  static void columns(auto& f, auto& it) {
    MemberRecord::columns(f, it.member);
    f("role_json", it.role);
  }
};

struct EventRow {
  TimelineItem item;
  std::vector<std::string> prev_heads;
  // The envelope as it was written by its sender's values, even where the id or the clock value in
  // the row differs.
  std::string envelope;

  static void columns(auto& f, auto& it) {
    TimelineItem::columns(f, it.item);
    f("decrypted_payload_json", it.item.payload);
    f("prev_heads_json", it.prev_heads);
    f("raw_envelope_json", it.envelope);
  }
};

const std::string kMembers = "SELECT " + columns_of<MemberRow>() + " FROM members ";
const std::string kAgents =
    "SELECT " + columns_of<MountedAgentInfo>() + " FROM local_agent_grants ";

// Clocks may be wrong, but not by more than a day.
HlcTimestamp latest_credible() {
  constexpr std::int64_t kDay = 24 * 60 * 60 * 1000;
  return {.physical_ms = static_cast<std::uint64_t>(unix_milliseconds() + kDay)};
}

// Turns a row into a member and mends what doesn't fit: a role that isn't a JSON text, or is a
// word that MemberRole doesn't know, becomes a plain member, and an epoch of 0 becomes 1, the
// first epoch. A member who was never removed keeps an empty removed_epoch.
MemberRecord member_in(Query& row) {
  auto [member, role] = read_row<MemberRow>(row);
  member.role = from_word<MemberRole>(role.text().value_or("")).value_or(MemberRole::member);
  member.joined_epoch = std::max<std::uint64_t>(member.joined_epoch, 1);
  if (member.removed_epoch)
    member.removed_epoch = std::max<std::uint64_t>(*member.removed_epoch, 1);
  return member;
}

// What was asked before rooms had the column is_refused may be years old: nobody waits for the
// answer.
void give_up_old_mentions(Database& database) {
  const auto is_done = [&] {
    return database.number("SELECT 1 FROM pragma_table_info('room_meta') WHERE name = 'is_refused'")
        .has_value();
  };
  // This first look spares a file that is up to date the transaction. It is the usual case, as the
  // column is added once.
  if (is_done()) return;
  Transaction change(database);
  if (is_done()) return;  // somebody else was quicker, and may have been asked since
  database.run(
      "UPDATE mention_jobs SET status = 'failed', completed_at = ? "
      "WHERE status IN ('pending', 'running')",
      unix_seconds());
  // The new column is the sign that the mentions were given up, so both are committed together. If
  // anything fails before that, neither stays, and the next opening tries again. kSchema leaves
  // is_refused out, so a new file passes through here once as well, with no mentions to give up.
  add_columns(database, kLaterColumns);
  change.commit();
}

}  // namespace

// Brings the file to the present layout, in an order that matters. The schema comes first, since
// the later steps change its tables.
RoomJournal::RoomJournal(const std::filesystem::path& path, std::string room_id,
                         const ColumnSeal& seal, const IdentityKeyPair& identity)
    : database(path), room_id(std::move(room_id)), seal(seal), identity(identity) {
  database.run_script(kSchema);
  // Has to come before add_columns, which would add is_refused and so make the old mentions look
  // as if they had been dealt with.
  give_up_old_mentions(database);
  add_columns(database, kLaterColumns);
  // Temporary views belong to the connection and not to the file, so they are made at each
  // opening, once the columns are complete.
  database.run_script(kViews);
}

// Gives the one row of room_meta, or nothing before the first save. The routing key comes back
// opened, and a generation of 0 is read as 1.
std::optional<RoomMetaRecord> RoomJournal::find_meta() {
  Query row(database, "SELECT " + columns_of<RoomMetaRecord>() + " FROM room_meta WHERE id = 1");
  auto meta = one_row<RoomMetaRecord>(row);
  if (meta) {
    meta->routing_key_b64u = seal.open(meta->routing_key_b64u, "room_meta.routing_key_b64u");
    meta->routing_generation = std::max<std::uint64_t>(meta->routing_generation, 1);
  }
  return meta;
}

RoomMetaRecord RoomJournal::meta() {
  auto meta = find_meta();
  if (!meta) throw RoomError(RoomError::Kind::not_found, room_id);
  return *std::move(meta);
}

// Writes the one row, or replaces all of it but created_at, which keeps the time of the first
// save. The sealing is done on a copy, so the caller's record still has its key in the clear.
void RoomJournal::save(const RoomMetaRecord& meta) {
  RoomMetaRecord stored = meta;
  stored.routing_key_b64u = seal.seal(meta.routing_key_b64u);
  stored.routing_generation = std::max<std::uint64_t>(meta.routing_generation, 1);
  insert_row(database, "room_meta", stored,
             "ON CONFLICT(id) DO UPDATE SET " + replacing_all_but<RoomMetaRecord>({"created_at"}));
}

std::optional<MemberRecord> RoomJournal::member(const std::string& device_id) {
  Query row(database, kMembers + "WHERE device_id = ?", device_id);
  return row.next() ? std::optional(member_in(row)) : std::nullopt;
}

// Active members come first, then those who joined in an earlier epoch. The device id settles
// ties, so the order is the same at each call.
std::vector<MemberRecord> RoomJournal::members() {
  Query rows(database, kMembers + "ORDER BY active DESC, joined_epoch ASC, device_id ASC");
  return all_rows(rows, member_in);
}

// Merges a member into what is known of that device. An empty key or name doesn't erase a known
// one. For an active member stored with joined_epoch 3, an incoming 5 leaves 3 and an incoming 2
// gives 2; if the stored member was inactive and comes back active with 5, it becomes 5. In the
// statement, "members" is the row before the change and "excluded" the new one, so the test of
// members.active still sees the old state.
void RoomJournal::save(const MemberRecord& member) {
  // What a member says of himself goes to everybody with the keys, which have to get through.
  constexpr std::size_t kLongestName = 200, kMostOfAgents = 32 * 1024;
  MemberRow row{member, to_word(member.role)};
  row.member.display_name = first_characters(member.display_name, kLongestName);
  // The size is that of the text as it would be stored. A list above 32 KiB is dropped whole, and
  // the rest of the member is kept.
  if (column_value(member.mounted_agents).size() > kMostOfAgents) row.member.mounted_agents.clear();
  // Who comes back begins anew; otherwise the earliest epoch that anybody knows is right.
  insert_row(
      database, "members", row,
      "ON CONFLICT(device_id) DO UPDATE SET " +
          replacing_all_but<MemberRow>(
              {"device_id", "x25519_pub", "display_name", "joined_epoch"}) +
          ", x25519_pub = CASE WHEN excluded.x25519_pub <> '' THEN excluded.x25519_pub "
          "ELSE members.x25519_pub END, "
          "display_name = CASE WHEN excluded.display_name <> '' THEN excluded.display_name "
          "ELSE members.display_name END, "
          "joined_epoch = CASE WHEN members.active = 0 AND excluded.active = 1 "
          "THEN excluded.joined_epoch ELSE MIN(members.joined_epoch, excluded.joined_epoch) END");
}

// Gives the 32 raw bytes of the key. The column has them as base64url inside the seal, so the text
// is opened first and decoded after that.
std::optional<std::string> RoomJournal::find_epoch_key(std::uint64_t epoch) {
  Query row(database, "SELECT key_b64u FROM epoch_keys WHERE epoch = ?", epoch);
  if (!row.next()) return std::nullopt;
  return b64u_decode_array(seal.open(row.text(0), "epoch_keys.key_b64u"), 32, "stored_epoch_key");
}

// For callers that can't go on without the key: its absence becomes the error of kind missing_key.
std::string RoomJournal::epoch_key(std::uint64_t epoch) {
  auto key = find_epoch_key(epoch);
  if (!key) throw missing_epoch_key(room_id, epoch);
  return *std::move(key);
}

void RoomJournal::put_epoch_key(std::uint64_t epoch, const std::string& key,
                                const std::string& creator) {
  // The same key may be put any number of times; the first creator and time stay. Another key for
  // a known epoch is refused, because envelopes sealed under the first one could no longer be
  // opened.
  if (const auto known = find_epoch_key(epoch)) {
    if (is_same_secret(*known, key)) return;
    throw RoomError(RoomError::Kind::invalid_state, "conflicting epoch key for epoch " +
                                                        std::to_string(epoch) +
                                                        "; silent overwrite is forbidden");
  }
  database.run(
      "INSERT INTO epoch_keys (epoch, key_b64u, created_at, created_by) VALUES (?, ?, ?, ?)", epoch,
      seal.seal(to_base64url(key)), unix_seconds(), creator);
}

// Unlike find_epoch_key, this leaves the keys as base64url text, in the order of their epochs.
std::vector<EpochKeyEntry> RoomJournal::epoch_keys() {
  Query rows(database, "SELECT epoch, key_b64u FROM epoch_keys ORDER BY epoch");
  return all_rows(rows, [&](Query& row) {
    return EpochKeyEntry{at_least(0, row.integer(0)),
                         seal.open(row.text(1), "epoch_keys.key_b64u")};
  });
}

// Stores an event and returns it as it stands in the journal, which may be with another id or
// clock value than it came with. Nothing is returned when the journal has it already, so a caller
// can tell a repeat from news.
std::optional<SignedRoomEnvelope> RoomJournal::insert_event(const SignedRoomEnvelope& envelope,
                                                            const RoomEventPayload& payload) {
  // Written before anything is changed in `here`: a repeat is recognised by comparing this text.
  const std::string raw = write_record(envelope);
  SignedRoomEnvelope here = envelope;
  // Two rows can match, one by the id and another by the sender's number, so the loop looks at
  // both before anything is stored.
  for (Query row(database,
                 "SELECT event_id, raw_envelope_json, sender_device_id FROM events "
                 "WHERE event_id = ?1 OR (sender_device_id = ?2 AND sender_seq = ?3)",
                 envelope.event_id, envelope.sender_device_id, envelope.sender_seq);
       row.next();) {
    // The same text under either match is a repeat. This also finds an event that was stored under
    // a new id, since its sender and number still match.
    if (row.text(1) == raw) return std::nullopt;
    // The id is taken by an event of another sender. The incoming one is kept under an id made
    // here, as event_id is the primary key.
    if (row.text(2) != envelope.sender_device_id) {
      here.event_id = new_event_id();
      continue;
    }
    // One sender has used an id or a number for two different events. Neither can be preferred, so
    // the stored one stays and the incoming one is refused.
    throw RoomError(RoomError::Kind::invalid_state,
                    "conflicting event for sender '" + envelope.sender_device_id + "' seq " +
                        std::to_string(envelope.sender_seq) + " (existing=" + row.text(0) +
                        ", incoming=" + envelope.event_id + ")");
  }
  here.hlc = place_of(envelope);
  insert_row(database, "events", EventRow{TimelineItem::of(here, payload), here.prev_heads, raw});
  return here;
}

// Makes room for an event of this device that the journal doesn't have, when another of its events
// holds the same number. That other one moves to the next free number and is queued again. With 5,
// 6 and 7 stored and a different 5 coming in, the stored 5 becomes 8. The incoming event itself
// isn't stored here.
void RoomJournal::free_number_of(const SignedRoomEnvelope& ours) {
  // One that has got another number is still known by its id.
  if (database.number("SELECT 1 FROM events WHERE event_id = ?", ours.event_id)) return;
  SignedRoomEnvelope later;
  RoomEventPayload payload;
  {
    // The block ends the query before the same row is updated below.
    Query row(database,
              "SELECT raw_envelope_json, decrypted_payload_json FROM events "
              "WHERE sender_device_id = ? AND sender_seq = ?",
              device_id(), ours.sender_seq);
    if (!row.next()) return;
    later = parse_record<SignedRoomEnvelope>(row.text(0));
    payload = parse_record<RoomEventPayload>(row.text(1));
  }
  later.sender_seq = next_sender_seq();
  // The number is part of the sealed envelope, so it can't just be changed in the text: the event
  // is sealed again with the key of its own epoch, which has to be in the journal.
  later = seal_room_event(identity, epoch_key(later.epoch), std::move(later), payload);
  const std::string text = write_record(later);
  // The id and the hlc column stay, so the event keeps its place in the timeline and references to
  // it still hold.
  database.run("UPDATE events SET sender_seq = ?, raw_envelope_json = ? WHERE event_id = ?",
               later.sender_seq, text, later.event_id);
  // Replaces an entry that may still wait under this id with the old number.
  database.run("INSERT OR REPLACE INTO pending_broadcasts (event_id, envelope) VALUES (?, ?)",
               later.event_id, text);
}

// Those that this device sent before it has deleted the room count as well: others still have them.
std::uint64_t RoomJournal::next_sender_seq() {
  // The highest number among stored events and waiting envelopes, plus one. With 7 stored and 9
  // waiting it gives 10; with neither, MAX is NULL and the first number is 1.
  const auto last = database.number(
      "SELECT MAX(seq) FROM (SELECT MAX(sender_seq) AS seq FROM events WHERE sender_device_id = ?1 "
      "UNION ALL SELECT MAX(seq) FROM waiting_envelopes WHERE sender = ?1)",
      device_id());
  return at_least(0, last.value_or(0)) + 1;
}

// Gives a clock value that follows the latest believable event and the clock of this device.
// Stored values beyond the bound are passed over, so one of them can't pull new events ahead. The
// comparison is one of texts, and relies on their sorting by time.
std::string RoomJournal::next_hlc(std::string_view sender) {
  std::optional<HlcTimestamp> latest;
  for (Query row(database, "SELECT hlc FROM events WHERE hlc < ? ORDER BY hlc DESC LIMIT 1",
                 latest_credible().text());
       row.next();) {
    latest = HlcTimestamp::parse(row.text(0));
  }
  return HlcTimestamp::next(latest, static_cast<std::uint64_t>(unix_milliseconds()), sender).text();
}

// An event from far ahead would stand behind all that is said in the room from then on, and take
// every other clock along. It stands where it has come in.
std::string RoomJournal::place_of(const SignedRoomEnvelope& envelope) {
  constexpr std::uint16_t kMostInOneMoment = 0x7fff;
  const HlcTimestamp time = HlcTimestamp::parse(envelope.hlc);
  // All three have to hold. A value 23 hours ahead passes and one 25 hours ahead doesn't. The
  // counter may reach 32767, half of what its 16 bits hold, which leaves room to count on from it.
  const bool is_credible = time.physical_ms < latest_credible().physical_ms &&
                           time.logical <= kMostInOneMoment && is_id(time.node, 1, 64);
  // A believed time is written anew from its parsed parts; any other is replaced by the next value
  // here, under the sender's id.
  return is_credible ? time.text() : next_hlc(envelope.sender_device_id);
}

std::string RoomJournal::new_event_id() { return "evt_" + new_hex_id(); }

// Makes an event of this device, stores it and queues it for sending. The caller gives the id. The
// key of the epoch has to be there, or this throws before anything is written.
SignedRoomEnvelope RoomJournal::author(std::uint64_t epoch, const RoomEventPayload& payload,
                                       std::string event_id) {
  constexpr std::size_t kMost = 512 * 1024;
  std::vector<std::string> heads;
  // Up to four of the latest events, read before the new one is stored so that it can't name
  // itself.
  for (Query row(database, "SELECT event_id FROM events ORDER BY hlc DESC, event_id DESC LIMIT 4");
       row.next();) {
    heads.push_back(row.text(0));
  }
  const SignedRoomEnvelope envelope = seal_room_event(identity, epoch_key(epoch),
                                                      {.room_id = room_id,
                                                       .epoch = epoch,
                                                       .event_id = std::move(event_id),
                                                       .sender_seq = next_sender_seq(),
                                                       .hlc = next_hlc(device_id()),
                                                       .prev_heads = std::move(heads)},
                                                      payload);
  const std::string text = write_record(envelope);
  // Checked before the first write, so an event that is too large uses up no number. The limit of
  // 524,288 bytes is for the finished text, which is longer than the payload.
  if (text.size() > kMost) {
    throw RoomError(RoomError::Kind::invalid_state, "encrypted envelope exceeds hard size limit (" +
                                                        std::to_string(text.size()) + " > " +
                                                        std::to_string(kMost) + ")");
  }
  insert_event(envelope, payload);
  // Takes effect only while the column is NULL, and sets it to the number before this event: 0 if
  // this is number 1, and 7 if it is number 8.
  database.run("UPDATE room_meta SET own_seq_heard = ? WHERE own_seq_heard IS NULL",
               envelope.sender_seq - 1);
  database.run("INSERT OR IGNORE INTO pending_broadcasts (event_id, envelope) VALUES (?, ?)",
               envelope.event_id, text);
  return envelope;
}

// The events themselves stay in the journal; just their sending is given up.
void RoomJournal::forget_unsent() { database.run("DELETE FROM pending_broadcasts"); }

void RoomJournal::end_joining() { database.run("DELETE FROM pending_joins"); }

// Ends the mentions that are pending or running: those of one sender, or all of them when no
// sender is given. Finished ones keep their status. json_valid comes before json_extract because
// the latter fails on a damaged payload, and that would stop the whole update.
void RoomJournal::revoke_mentions(const std::optional<std::string>& sender) {
  database.run(
      "UPDATE mention_jobs SET status = 'revoked', completed_at = ?1, lease_until = NULL "
      "WHERE status IN ('pending', 'running') AND (?2 IS NULL OR "
      "(json_valid(payload_json) AND json_extract(payload_json, '$.senderDeviceId') = ?2))",
      unix_seconds(), sender);
}

// The lowest priority number comes first, and the id settles ties.
std::vector<MountedAgentInfo> RoomJournal::local_agents() {
  Query rows(database, kAgents + "ORDER BY priority ASC, room_agent_id ASC");
  return all_rows<MountedAgentInfo>(rows);
}

std::optional<MountedAgentInfo> RoomJournal::local_agent(const std::string& room_agent_id) {
  Query row(database, kAgents + "WHERE room_agent_id = ?", room_agent_id);
  return one_row<MountedAgentInfo>(row);
}

}  // namespace brask
