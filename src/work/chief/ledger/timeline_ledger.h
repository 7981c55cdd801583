// The Chief's long memory, in his database: what assistants have done, decided and learned.
#pragma once

#include <map>

#include "work/chief/ledger/ledger_rows.h"

namespace brask::ledger {

void insert_timeline_entry(Database& database, const GlobalTimelineEntry& entry,
                           const std::optional<std::string>& session_id);

// The newest first, 200 at most. Those that others have replaced only when asked for.
std::vector<GlobalTimelineEntry> list_timeline(Database& database, bool include_superseded,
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
std::int64_t find_distill_watermark(Database& database, const std::string& assistant_id,
                                    const std::string& session_id);

struct ScoredEntry {
  GlobalTimelineEntry entry;
  float score = 0;  // up to 1, the higher the better
};
// The best first, 100 at most.
std::vector<ScoredEntry> search_timeline(Database& database, const std::string& query,
                                         bool include_superseded, std::uint64_t limit);

// What an entry means, as told by a service. `content_hash` is that of the entry then.
struct TimelineVector {
  std::string entry_id;
  std::string content_hash;
  std::vector<float> vector;
};
// Those whose meaning isn't known under that fingerprint, the newest first.
std::vector<std::pair<GlobalTimelineEntry, std::string>> entries_needing_vectors(
    Database& database, const std::string& fingerprint, std::uint64_t limit);
void store_timeline_vectors(Database& database, const std::string& fingerprint,
                            const std::vector<TimelineVector>& vectors);
// Of these entries, by their ids.
std::map<std::string, std::vector<float>> load_vectors(Database& database,
                                                       const std::string& fingerprint,
                                                       const std::vector<std::string>& entries);

}  // namespace brask::ledger
