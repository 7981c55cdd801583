// UsageFiles: the files in which usage records stand, and all that was read of them.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/files/json_file.h"
#include "sessions/usage/usage_index.h"
#include "settings/storage_roots.h"

namespace brask {

// Records stand in pages, "data/token_usage/daemon-records/2025-01-31.00000000.json" and so on,
// by the day of their time in UTC. What older versions have written elsewhere counts as well.
// "reset.json" beside the pages says which records don't count any more, and never will.
//
// Used by one task at a time. Every call may throw Failure.
class UsageFiles {
 public:
  explicit UsageFiles(const StorageRoots& roots);

  // For whoever is about to write: keeps other daemons from doing so.
  FileLock lock_writers() const;

  // Brings everything up to date with the files, as far as they can be used. Whether anything has
  // changed. All that follows needs a refresh before it.
  bool refresh();
  // Throws when some files can't be used.
  void check() const;

  const IndexedRecords& index() const { return *index_; }
  const std::shared_ptr<UsageOrigins>& origins() const { return origins_; }
  bool is_reset(const UsageEntry& entry) const { return UsageKeys(entry).are_in(reset_keys_); }
  // All that stands in the files of an entry. Nothing when it has gone from there.
  std::optional<StoredTokenUsageRecord> stored(const UsageEntry& wanted) const;

  // On disk when it returns.
  void append(const StoredTokenUsageRecord& record);
  // From now on records that `matches` knows don't count. They stay in their files.
  void reset(const std::function<bool(const UsageEntry&)>& matches);

 private:
  struct File {
    std::optional<JsonFileStamp> stamp;  // of what was read; nothing when it couldn't be
    UsageBlocks blocks;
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
    JsonFileStamp stamp;
    std::shared_ptr<const UsageBlock> records = {};  // null when they can't be read
  };

  static std::optional<std::int64_t> settled_change(const std::filesystem::path& directory);
  static std::vector<StoredTokenUsageRecord> read_records(const std::filesystem::path& path);

  void refresh_reset_keys();
  std::vector<Stale> look_for_changes();
  void read(std::vector<Stale>& stale);
  bool take(Stale& stale);
  void rebuild();
  Directory& own() { return directories_.front(); }
  std::string write_page(const StoredTokenUsageRecord& record);

  const std::filesystem::path reset_path_;
  std::vector<Directory> directories_;  // in the order in which their records count
  std::optional<JsonFileStamp> reset_stamp_;
  std::unordered_set<UsageKey> reset_keys_;
  std::shared_ptr<UsageOrigins> origins_ = std::make_shared<UsageOrigins>();
  std::optional<IndexedRecords> index_;
  std::string fault_;  // of the last refresh
};

}  // namespace brask
