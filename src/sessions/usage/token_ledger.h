// TokenLedger: what every request to a model has used up, in files that all daemons of the
// user share.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/files/file_lock.h"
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

// Records stand in pages, "data/token_usage/daemon-records/2025-01-31.00000000.json" and so on,
// by the day of their time in UTC. What older versions have written elsewhere counts as well.
// The files are read at the first use. For any task; every call may throw Failure.
class TokenLedger {
 public:
  explicit TokenLedger(const StorageRoots& roots);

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
  // Forgets the usage of a session, or of all. The records stay in their files; "reset.json"
  // says which don't count any more, and never will.
  ResetCounts reset(const std::optional<std::string>& session_id);

  std::shared_ptr<const UsageRecords> records();

 private:
  struct Stamp {
    std::uint64_t length;
    std::int64_t modified;  // in nanoseconds
    std::uint64_t inode;
    bool operator==(const Stamp&) const = default;
  };
  struct Content {
    std::shared_ptr<const UsageBlock> records;
    // How many there are in a page that holds nothing else.
    std::optional<std::size_t> page_size;
  };
  struct File {
    std::optional<Stamp> stamp;  // of what was read; nothing when it couldn't be
    UsageBlocks blocks;
    std::optional<std::size_t> page_size;
  };
  struct Directory {
    std::filesystem::path path;
    bool (*holds)(std::string_view name);  // whether that is a name of one of its files
    std::map<std::string, File> files;
    // When it last changed, if no change since can have gone unnoticed. Only our own pages,
    // which are always replaced, need no look of their own then.
    std::optional<std::int64_t> changed = {};
  };
  struct Stale {
    File* file;
    std::filesystem::path path;
    Stamp stamp;
    Content content;  // without records when it can't be read
  };

  static std::optional<Stamp> stamp_of(const std::filesystem::path& path);
  static std::optional<std::int64_t> settled_change(const std::filesystem::path& directory);
  static Content read(const std::filesystem::path& path, UsageOrigins& origins);

  FileLock lock_writers() const;
  void refresh();
  void check() const;
  void refresh_reset_keys();
  std::vector<Stale> look_for_changes();
  void read(std::vector<Stale>& stale);
  bool take(Stale& stale);
  void rebuild();
  void find_owners();
  Directory& own() { return directories_.front(); }
  std::string append(const StoredTokenUsageRecord& record);

  const std::filesystem::path reset_path_;
  FairMutex mutex_;                     // for all that follows
  std::vector<Directory> directories_;  // in the order in which their records count
  UsageOwners owners_;
  std::optional<Stamp> reset_stamp_;
  std::unordered_set<UsageKey> reset_keys_;
  std::shared_ptr<UsageOrigins> origins_ = std::make_shared<UsageOrigins>();
  std::optional<IndexedRecords> index_;
  std::shared_ptr<const UsageRecords> records_;  // nothing when they have changed since
  std::string fault_;                            // of the last refresh
};

}  // namespace brask
