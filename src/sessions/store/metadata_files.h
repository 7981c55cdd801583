// MetadataFiles: the "metadata.json" of every session, and the "index.json" that lists
// the sessions of a directory for those who don't want to open them all.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/json_file.h"
#include "sessions/records/session_files.h"

namespace brask {

// The order of lists.
bool latest_first(const SessionMetadata& a, const SessionMetadata& b);

// `directory` is always one of sessions, and ids have been checked. Throws Failure.
class MetadataFiles {
 public:
  // Keeps all others from changing the sessions of a directory, in this process and in
  // others. Who reads, changes and writes back holds it meanwhile.
  struct Lock {
    KeyedMutex<std::filesystem::path>::Held here;
    FileLock there;
  };
  [[nodiscard]] Lock lock(const std::filesystem::path& directory) const;

  // Nothing when the session has none. The record is normalized.
  std::optional<SessionMetadata> read(const std::filesystem::path& directory,
                                      const std::string& session_id) const;

  // Those of all sessions, in no order. Files that haven't changed since the last time aren't
  // opened again, and what can't be read is passed over.
  std::vector<SessionRecord> read_all(const std::filesystem::path& directory) const;

  // These, for which the directory has to be locked, bring the index up to date as well. It is
  // gone meanwhile: so a crash leaves none rather than a wrong one, and the next who reads or
  // writes makes it anew.
  void write(const std::filesystem::path& directory,
             std::span<const SessionMetadata> sessions) const;
  void write(const std::filesystem::path& directory, const SessionMetadata& session) const {
    write(directory, {&session, 1});
  }
  // Nobody finds them any more. What there was of them goes with the next sweep(), which may take
  // its time and needs no lock.
  void remove(const std::filesystem::path& directory, std::span<const std::string> ids) const;
  void sweep(const std::filesystem::path& directory) const;

 private:
  struct Known {
    JsonFileStamp stamp;
    SessionRecord session;
    // The session as it stands in the index, once that was written. For those who have the
    // directory locked.
    std::shared_ptr<std::string> text = std::make_shared<std::string>();
  };
  using Listing = std::unordered_map<std::string, Known>;  // by the name of the directory

  std::vector<Known> list(const std::filesystem::path& directory) const;
  void write_index(const std::filesystem::path& directory) const;

  mutable KeyedMutex<std::filesystem::path> writing_;
  using Listings = BoundedLruMap<std::filesystem::path, std::shared_ptr<const Listing>>;
  mutable Guarded<Listings> listings_{Listings(16)};
};

}  // namespace brask
