// TokenLedger: what every request to a model has used up, in files that all daemons of the
// user share.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/async/fair_guarded.h"
#include "sessions/usage/usage_files.h"
#include "sessions/usage/usage_index.h"
#include "sessions/usage/usage_owners.h"

namespace brask {

// All records as they were at one moment. For any thread.
class UsageRecords {
 public:
  UsageRecords(std::shared_ptr<UsageOrigins> origins, const IndexedRecords& index,
               const UsageOwners& owners);

  const std::vector<const UsageEntry*>& all() const { return records_; }
  // With the workspace and the assistant, also where the record lacks them.
  const UsageOrigin& origin_of(const UsageEntry& entry) const;

 private:
  std::shared_ptr<UsageOrigins> origins_;
  UsageBlocks blocks_;
  std::vector<const UsageEntry*> records_;
  std::unordered_map<const UsageOrigin*, UsageOrigin> completed_;
};

// The files are read at the first use. For any task; every call may throw Failure.
class TokenLedger {
 public:
  explicit TokenLedger(const StorageRoots& roots) : known_(roots) {}

  struct Recorded {
    StoredTokenUsageRecord record;  // as it is stored
    bool is_new = false;            // else it was there already, or is not wanted any more
  };
  // On disk when it returns. A file that can't be used never keeps usage from being recorded.
  Recorded record(StoredTokenUsageRecord record);

  struct ResetCounts {
    std::size_t removed = 0;
    std::size_t remaining = 0;
    bool operator==(const ResetCounts&) const = default;
  };
  // Forgets the usage of a session, or of all, for good.
  ResetCounts reset(const std::optional<std::string>& session_id);

  std::shared_ptr<const UsageRecords> records();

 private:
  struct Known {
    explicit Known(const StorageRoots& roots) : files(roots), owners(roots) {}
    // Brings it up to date with the disk, as far as that can be used.
    void refresh();
    void find_owners();

    UsageFiles files;
    UsageOwners owners;
    std::shared_ptr<const UsageRecords> records;  // nothing when anything has changed since
  };

  FairGuarded<Known> known_;
};

}  // namespace brask
