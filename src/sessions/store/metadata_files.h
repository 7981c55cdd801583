// MetadataFiles: the "metadata.json" of every session, and the "index.json" that lists
// the sessions of a directory for those who don't want to open them all.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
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

  // Those of all sessions. What can't be read is passed over.
  std::vector<SessionMetadata> read_all(const std::filesystem::path& directory) const;

  // These two, for which the directory has to be locked, bring the index up to date as
  // well. One that can't be read is made anew.
  void write(const std::filesystem::path& directory, const SessionMetadata& session) const;
  // Removes the session with all its files.
  void remove(const std::filesystem::path& directory, const std::string& session_id) const;

 private:
  void update_index(const std::filesystem::path& directory, const std::string& session_id,
                    const SessionMetadata* session, int added_files) const;

  mutable KeyedMutex<std::filesystem::path> writing_;
};

}  // namespace brask
