/*
 * Stores what was distilled from sessions and finds it again by phrase, by words or through stored
 * vectors. New entries come with a watermark for each assistant and session, which keeps the same
 * stretch of a session from being applied twice. An entry that is replaced stays as superseded,
 * and lists leave it out unless it is wished for. A search asks the full-text index first and goes
 * through the newest entries itself when that gives nothing. Vectors carry the hash of the content
 * they were made from, so a changed entry shows up as needing a new one.
 */
#include "work/chief/ledger/timeline_ledger.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/sqlite/columns.h"
#include "base/text/composed.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

static_assert(std::endian::native == std::endian::little);  // so numbers lie in the file as here

const std::string kSelect =
    "SELECT " + columns_of<GlobalTimelineEntry>() + " FROM global_timeline ";
// These are upper ends: a limit of 500 becomes 200 for a list and 100 for a search, and 0 becomes
// 1 for both.
constexpr std::uint64_t kMostEntries = 200, kMostHits = 100;

// Title, summary and tags alone count here, so a change of status doesn't make a vector outdated.
std::string content_hash(const GlobalTimelineEntry& entry) {
  return to_hex(sha256(entry.title + "\n" + entry.summary + "\n" + joined(entry.tags, ",")));
}

// Adds the columns that are stored but aren't part of the entry's record. The entry is held by
// reference, so this must not outlive the insert.
struct NewTimelineEntry {
  const GlobalTimelineEntry& entry;
  std::string tags_text;
  std::string content_hash;
  std::optional<std::string> session_id;

  static void columns(auto& f, auto& it) {
    GlobalTimelineEntry::columns(f, it.entry);
    f("tags_text", it.tags_text);
    f("content_hash", it.content_hash);
    f("source_session_id", it.session_id);
  }
};

// A view, not a copy: the vector has to stay alive and unchanged while it is in use.
std::span<const std::byte> bytes_of(const std::vector<float>& vector) {
  return std::as_bytes(std::span(vector));
}

std::vector<ScoredEntry> search_phrase(Database& database, std::string_view phrase,
                                       TimelineWish wish, std::uint64_t limit) {
  std::string quoted = "\"";
  // Inside quotes the index reads everything as plain text, so words such as OR or a star have no
  // special meaning. A quote within is doubled: say "hi" becomes "say ""hi""".
  for (const char c : phrase) quoted += c == '"' ? "\"\"" : std::string(1, c);
  try {
    // The weights belong to the first three columns of the index, in their order. The score takes
    // column 0, so the entry is read from column 1 on.
    Query rows(database,
               "SELECT bm25(global_timeline_fts, 8.0, 4.0, 3.0) AS place, " +
                   columns_of<GlobalTimelineEntry>("t") +
                   " FROM global_timeline_fts "
                   "JOIN global_timeline AS t ON t.rowid = global_timeline_fts.rowid WHERE "
                   "global_timeline_fts MATCH ? AND (? OR t.status = 'active') AND "
                   "(? OR NOT t.stays_here) "
                   "ORDER BY place, t.created_at DESC LIMIT ?",
               quoted + "\"", wish.superseded, wish.local, limit);
    return readable_rows(rows, [](Query& row) {
      // Maps any quality into a score above 0 and below 1 without changing the order: 0 gives
      // 0.001, 1 gives 0.5005 and 9 gives 0.9001. The small addend keeps a weak hit from scoring
      // nothing.
      const double quality = std::max(-row.real(0), 0.0);  // less is better there
      return ScoredEntry{read_row<GlobalTimelineEntry>(row, 1),
                         static_cast<float>((quality + 1e-3) / (quality + 1))};
    });
  } catch (const SqliteError&) {
    return {};  // SQLite can't do it here; words are found without it
  }
}

// Goes through the newest 200 entries that the wish allows; older ones aren't found this way.
// Words match inside longer words too, as this looks for pieces of text.
std::vector<ScoredEntry> search_words(Database& database, std::string_view query,
                                      TimelineWish wish) {
  std::vector<std::string> words;
  std::string line = folded(one_line(query));
  for (std::string_view rest = line; !rest.empty();) {
    words.emplace_back(take_until(' ', rest));
  }
  std::vector<ScoredEntry> found;
  for (GlobalTimelineEntry& entry : list_timeline(database, wish, kMostEntries)) {
    const std::string title = folded(entry.title);
    const std::string others =
        folded(entry.summary + " " + joined(entry.tags, " ") + " " + entry.assistant_id);
    int points = 0;
    for (const std::string& word : words) {
      // A word counts once, by its best place: 2 in the title, otherwise 1 elsewhere. One of two
      // words in a title and the other in a summary make 3 of 4 points, a score of 0.75.
      points += title.find(word) != title.npos ? 2 : others.find(word) != others.npos ? 1 : 0;
    }
    // This also keeps a query without words from reaching the division below.
    if (points == 0) continue;
    const float best = 2 * static_cast<float>(words.size());
    found.push_back({std::move(entry), static_cast<float>(points) / best});
  }
  // Stable, so entries with equal scores stay with the newest first, as they were listed.
  std::ranges::stable_sort(found, std::greater(), &ScoredEntry::score);
  return found;
}

}  // namespace

void insert_timeline_entry(Database& database, const GlobalTimelineEntry& it,
                           const std::optional<std::string>& session_id) {
  insert_row(database, "global_timeline",
             NewTimelineEntry{it, joined(it.tags, " "), content_hash(it), session_id});
}

// Both conditions of the wish widen the list when true: a true `local` switches the first test
// off, and `superseded` leaves the second out.
std::vector<GlobalTimelineEntry> list_timeline(Database& database, TimelineWish wish,
                                               std::uint64_t limit) {
  Query rows(database,
             kSelect + "WHERE (? OR NOT stays_here) " +
                 (wish.superseded ? "" : "AND status = 'active' ") +
                 "ORDER BY created_at DESC LIMIT ?",
             wish.local, std::clamp<std::uint64_t>(limit, 1, kMostEntries));
  return readable_rows<GlobalTimelineEntry>(rows);
}

// Unlike list_timeline, this takes the limit as it is and includes entries that stay on this
// machine.
std::vector<GlobalTimelineEntry> list_timeline_for_assistant(Database& database,
                                                             const std::string& assistant_id,
                                                             std::uint64_t limit) {
  Query rows(
      database,
      kSelect + "WHERE assistant_id = ? AND status = 'active' ORDER BY created_at DESC LIMIT ?",
      assistant_id, limit);
  return readable_rows<GlobalTimelineEntry>(rows);
}

std::int64_t find_distill_watermark(Database& database, const std::string& assistant_id,
                                    const std::string& session_id) {
  return database
      .number(
          "SELECT watermark_seq FROM cooldown_distill_cursors WHERE assistant_id = ? AND "
          "session_id = ?",
          assistant_id, session_id)
      .value_or(0);
}

// Superseded entries are checked as well. Title and summary must both match exactly, so an entry
// whose summary was edited is removed too.
std::uint64_t forget_distilled(Database& database, const std::string& assistant_id,
                               const std::string& session_id,
                               const std::set<std::pair<std::string, std::string>>& known) {
  Query rows(database, kSelect + "WHERE assistant_id = ? AND source_session_id = ?", assistant_id,
             session_id);
  std::uint64_t forgotten = 0;
  // The rows are gathered before the loop, so the deletes don't run into a query that is still
  // reading the same table.
  for (const GlobalTimelineEntry& entry : readable_rows<GlobalTimelineEntry>(rows)) {
    if (known.contains({entry.title, entry.summary})) continue;
    database.run("DELETE FROM global_timeline WHERE id = ?", entry.id);
    ++forgotten;
  }
  return forgotten;
}

bool forget_session(Database& database, const std::string& session_id) {
  // The cursors go for all assistants, and the session would be read from the start again. They
  // don't count in the answer, which is about entries alone.
  database.run("DELETE FROM cooldown_distill_cursors WHERE session_id = ?", session_id);
  return database.run("DELETE FROM global_timeline WHERE source_session_id = ?", session_id) > 0;
}

// How far a source was read is a hash here: it has no order.
bool note_source(Database& database, const std::string& assistant_id, const std::string& source,
                 const std::string& text) {
  constexpr std::size_t kDigits = 15;  // so it stays positive
  // 15 hexadecimal digits hold 60 bits, so the number stays below 2 to the 60th and fits; 16
  // digits could exceed the signed range.
  const auto hash = static_cast<std::int64_t>(std::stoull(sha256_hex(text, kDigits), nullptr, 16));
  if (find_distill_watermark(database, assistant_id, source) == hash) return false;
  // Sources share the table with sessions, so a source's name must not equal a session's id. The
  // new hash is stored at once: a caller that fails afterwards without a rollback won't be told of
  // this text again.
  database.run(
      "INSERT INTO cooldown_distill_cursors (assistant_id, session_id, watermark_seq, updated_at) "
      "VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET watermark_seq = excluded.watermark_seq, "
      "updated_at = excluded.updated_at",
      assistant_id, source, hash, ledger_time());
  return true;
}

std::optional<std::uint64_t> apply_cooldown_distill(Database& database,
                                                    const std::string& assistant_id,
                                                    const std::string& session_id,
                                                    std::int64_t watermark,
                                                    const std::vector<Distilled>& entries) {
  // With 40 stored, calls with 30 or 40 end here and 41 goes on. So the cursor never moves back
  // below.
  if (watermark > 0 && find_distill_watermark(database, assistant_id, session_id) >= watermark) {
    return std::nullopt;
  }
  std::uint64_t replaced = 0;
  for (const auto& [entry, replaces] : entries) {
    // The new entry goes in first, so that superseded_by names a row that is there.
    insert_timeline_entry(database, entry, session_id);
    const auto old = filled(replaces);
    if (!old) continue;
    // Replaces just an active entry of the same assistant, track and session. An id that fits none
    // of these changes nothing and isn't counted, and what was superseded before keeps its first
    // successor.
    replaced += static_cast<std::uint64_t>(database.run(
        "UPDATE global_timeline SET status = 'superseded', superseded_by = ?, updated_at = ? WHERE "
        "id = ? AND status = 'active' AND assistant_id = ? AND track = ? AND source_session_id = ?",
        entry.id, entry.updated_at, *old, assistant_id, to_word(entry.track), session_id));
  }
  if (watermark > 0) {
    database.run(
        "INSERT INTO cooldown_distill_cursors (assistant_id, session_id, watermark_seq, "
        "updated_at) VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET watermark_seq = "
        "excluded.watermark_seq, updated_at = excluded.updated_at",
        assistant_id, session_id, watermark, ledger_time());
  }
  return replaced;
}

std::vector<ScoredEntry> search_timeline(Database& database, const std::string& query,
                                         TimelineWish wish, std::uint64_t limit) {
  constexpr std::size_t kShortestPhrase = 3;  // that the index knows
  // The index compares each part of a phrase with each place, and everybody waits meanwhile.
  constexpr std::size_t kLongest = 200;
  // Trimmed once more, since the cut may fall right behind a space.
  const std::string_view wanted = trim(first_characters(trim(query), kLongest));
  limit = std::clamp<std::uint64_t>(limit, 1, kMostHits);
  std::vector<ScoredEntry> found;
  if (wanted.empty()) {
    // Without a query this is a plain list, the newest first, and each entry gets the full score.
    for (auto& entry : list_timeline(database, wish, limit)) {
      found.push_back({std::move(entry), 1});
    }
    return found;
  }
  if (count_characters(wanted) >= kShortestPhrase) {
    found = search_phrase(database, wanted, wish, limit);
  }
  // Reached by short queries, by phrases that occur nowhere and by those the index refused. The
  // words needn't stand together here.
  if (found.empty()) found = search_words(database, wanted, wish);
  // The search by words may bring up to 200 entries, whatever the limit.
  if (found.size() > limit) found.resize(limit);
  return found;
}

std::vector<std::pair<GlobalTimelineEntry, std::string>> entries_needing_vectors(
    Database& database, const std::string& fingerprint, bool is_here, std::uint64_t limit) {
  // The fingerprint is tested in the join, not after it: so an entry that has a vector from
  // another model alone still appears, with nothing on the right side. The hash comes along for
  // store_timeline_vectors.
  Query rows(database,
             "SELECT t.content_hash, " + columns_of<GlobalTimelineEntry>("t") +
                 " FROM global_timeline AS t LEFT JOIN global_timeline_vectors AS v "
                 "ON v.entry_id = t.id AND v.model_fingerprint = ? WHERE t.status = 'active' AND "
                 "(? OR NOT t.stays_here) AND "
                 "(v.content_hash IS NULL OR v.content_hash != t.content_hash) "
                 "ORDER BY t.created_at DESC LIMIT ?",
             fingerprint, is_here, limit);
  return readable_rows(rows, [](Query& row) {
    return std::pair(read_row<GlobalTimelineEntry>(row, 1), row.text(0));
  });
}

void store_timeline_vectors(Database& database, const std::string& fingerprint,
                            const std::vector<TimelineVector>& vectors) {
  const std::string now = ledger_time();
  Query insert(
      database,
      "INSERT INTO global_timeline_vectors (entry_id, model_fingerprint, content_hash, "
      "dimensions, vector, updated_at) VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET "
      "content_hash = excluded.content_hash, dimensions = excluded.dimensions, vector = "
      "excluded.vector, updated_at = excluded.updated_at");
  for (const TimelineVector& it : vectors) {
    // Stores the hash that the caller got with the entry, not a fresh one. If the entry changed
    // while the service worked, the hashes differ and it is listed as needing a vector again.
    insert.bind_all(it.entry_id, fingerprint, it.content_hash, it.vector.size(),
                    bytes_of(it.vector), now);
    insert.next();
  }
}

std::map<std::string, std::vector<float>> load_vectors(Database& database,
                                                       const std::string& fingerprint,
                                                       const std::vector<std::string>& entries) {
  std::map<std::string, std::vector<float>> vectors;
  // The ids travel as one JSON array, so a single parameter does for any number of them. Entries
  // without a vector are missing from the result, and a vector of older content is given as it is.
  Query rows(database,
             "SELECT v.entry_id, v.vector FROM json_each(?) AS wanted JOIN global_timeline_vectors "
             "AS v ON v.entry_id = wanted.value AND v.model_fingerprint = ?",
             column_value(entries), fingerprint);
  while (rows.next()) {
    const auto bytes = rows.bytes(1);
    // The size comes from the bytes: 12 bytes make 3 floats, and a rest of less than one float is
    // dropped. Copying avoids reading floats from memory that may not be aligned for them.
    std::vector<float> vector(bytes.size() / sizeof(float));
    std::memcpy(vector.data(), bytes.data(), vector.size() * sizeof(float));
    vectors.emplace(rows.text(0), std::move(vector));
  }
  return vectors;
}

}  // namespace brask::ledger
