// The Chief's long memory, in his database: what assistants have done, decided and learned.
#pragma once

#include <map>
#include <set>

#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

void insert_timeline_entry(Database& database, const GlobalTimelineEntry& entry,
                           const std::optional<std::string>& session_id);

// Which entries are wanted.
struct TimelineWish {
  bool superseded = false;  // also those that others have replaced
  bool local = true;        // also those that stay on this machine
};
// The newest entries first, 200 at most.
std::vector<GlobalTimelineEntry> list_timeline(Database& database, TimelineWish wish,
                                               std::uint64_t limit);
std::vector<GlobalTimelineEntry> list_timeline_for_assistant(Database& database,
                                                             const std::string& assistant_id,
                                                             std::uint64_t limit);

// An entry, and the one that it replaces.
struct Distilled {
  GlobalTimelineEntry entry;
  std::optional<std::string> replaces;
};
// Gives how many were replaced; nothing, and nothing is written, when the session was read so far
// before. A `watermark` of 0 says that nobody counts.
std::optional<std::uint64_t> apply_cooldown_distill(Database& database,
                                                    const std::string& assistant_id,
                                                    const std::string& session_id,
                                                    std::int64_t watermark,
                                                    const std::vector<Distilled>& entries);
// Removes what was distilled from that session and isn't among these titles and summaries any more.
// Gives how many there were.
std::uint64_t forget_distilled(Database& database, const std::string& assistant_id,
                               const std::string& session_id,
                               const std::set<std::pair<std::string, std::string>>& known);
// The same for all that was distilled from a chat that is deleted. False when there was nothing.
bool forget_session(Database& database, const std::string& session_id);
std::int64_t find_distill_watermark(Database& database, const std::string& assistant_id,
                                    const std::string& session_id);

// Whether something that is taken from an assistant's workspace is another than at the last call.
// The user may have changed what was made of it since.
bool note_source(Database& database, const std::string& assistant_id, const std::string& source,
                 const std::string& text);

struct ScoredEntry {
  GlobalTimelineEntry entry;
  float score = 0;  // up to 1, the higher the better
};
// The best first, 100 at most.
std::vector<ScoredEntry> search_timeline(Database& database, const std::string& query,
                                         TimelineWish wish, std::uint64_t limit);

// What an entry means, as told by a service. `content_hash` is that of the entry then.
struct TimelineVector {
  std::string entry_id;
  std::string content_hash;
  std::vector<float> vector;
};
// The entries whose meaning isn't known under that fingerprint, the newest first. A service that
// isn't on this machine gets only those that may leave it.
std::vector<std::pair<GlobalTimelineEntry, std::string>> entries_needing_vectors(
    Database& database, const std::string& fingerprint, bool is_here, std::uint64_t limit);
void store_timeline_vectors(Database& database, const std::string& fingerprint,
                            const std::vector<TimelineVector>& vectors);
// The meanings of these entries, by their ids.
std::map<std::string, std::vector<float>> load_vectors(Database& database,
                                                       const std::string& fingerprint,
                                                       const std::vector<std::string>& entries);

}  // namespace brask::ledger
