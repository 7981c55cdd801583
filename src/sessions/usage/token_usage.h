// TokenUsage: hears what requests to models have used up, keeps it, and tells the application.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "sessions/usage/token_ledger.h"

namespace brask {

// For any task. Every call but `record_soon` may throw Failure.
class TokenUsage {
 public:
  explicit TokenUsage(const StorageRoots& roots) : ledger_(roots) {}
  // Waits until everything is on disk.
  ~TokenUsage() { finish(); }

  // Gives the record as it is stored.
  StoredTokenUsageRecord record(StoredTokenUsageRecord record, const EventBus& events);

  // The same without waiting for the disk, for those whose work must not be held up. What
  // can't be stored is told in the log.
  void record_soon(StoredTokenUsageRecord record, const EventBus& events);

  // These two know of everything that was recorded before.
  std::shared_ptr<const UsageRecords> records();
  // For those who would rather do without than wait: nothing when it takes longer to read all
  // files for the first time. They are read on, and known the next time.
  std::shared_ptr<const UsageRecords> records_within(Duration limit);
  TokenLedger::ResetCounts reset(const std::optional<std::string>& session_id,
                                 const EventBus& events);

  void finish();

 private:
  struct Waiting {
    StoredTokenUsageRecord record;
    EventBus events;
  };
  struct Queue {
    std::deque<Waiting> waiting;
    bool working = false;
    Task<> worker;
  };

  void work();
  // Waits for what was given before, and does what nobody has begun.
  void settle();

  TokenLedger ledger_;
  std::atomic<std::uint64_t> given_ = 0;
  Watched<std::uint64_t> done_;
  Guarded<Queue> queue_;
  Watched<bool> was_read_;
  Guarded<Task<>> first_reader_;
};

// What a session has used up, for lists. The work of its sub-agents doesn't count.
struct SessionUsageSummary {
  std::uint64_t total_tokens = 0;
  std::optional<std::string> model;  // that answered last
};
struct SessionOfWorkspace {
  std::string session_id;
  std::optional<std::string> workspace_id;
};
// Sessions without any usage are left out.
std::map<std::string, SessionUsageSummary> session_usage_summaries(
    const UsageRecords& records, std::span<const SessionOfWorkspace> sessions);

}  // namespace brask
