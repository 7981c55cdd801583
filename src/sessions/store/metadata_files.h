// MetadataFiles: the "metadata.json" of every session, and the "index.json" that lists
// the sessions of a directory for those who don't want to open them all.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/file_lock.h"
#include "base/files/json_file.h"
#include "sessions/records/session_files.h"

namespace brask {

// The order of lists.
bool latest_first(const SessionMetadata& a, const SessionMetadata& b);

// A directory for sessions beside their place, which nobody looks into. It goes with this.
struct UnfinishedSessions {
  explicit UnfinishedSessions(const std::filesystem::path& sessions);
  ~UnfinishedSessions();

  const std::filesystem::path directory;

 private:
  const FileLock alive_;  // or the next sweep takes it for what a crash has left
};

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

  // Nothing when the session has none. The record is normalized. One that is damaged is made anew.
  std::optional<SessionMetadata> read(const std::filesystem::path& directory,
                                      const std::string& session_id) const;

  // Those of all sessions, in no order. Files that haven't changed since the last time aren't
  // opened again, nor even looked at as long as the index is the same. What can't be read is passed
  // over.
  std::vector<SessionRecord> read_all(const std::filesystem::path& directory) const;

  // write() and remove(), for which the directory has to be locked, bring the index up to date as
  // well. It is gone meanwhile: so a crash leaves none rather than a wrong one, and the next who
  // reads or writes makes it anew.
  void write(const std::filesystem::path& directory,
             std::span<const SessionMetadata> sessions) const;
  void write(const std::filesystem::path& directory, const SessionMetadata& session) const {
    write(directory, {&session, 1});
  }
  // Nobody finds these sessions any more. What there was of them goes with the next sweep(), which
  // may take its time and needs no lock. Until then they are among the removed().
  void remove(const std::filesystem::path& directory, std::span<const std::string> ids) const;
  void sweep(const std::filesystem::path& directory) const;
  std::vector<std::string> removed(const std::filesystem::path& directory) const;

  // Rises with every change that this process makes.
  const Watched<std::uint64_t>& revision() const { return revision_; }

 private:
  struct Known {
    JsonFileStamp stamp;
    SessionRecord session;
    // The session as it stands in the index, once that was written. For those who have the
    // directory locked.
    std::shared_ptr<std::string> text = std::make_shared<std::string>();
  };
  using Sessions = std::unordered_map<std::string, Known>;  // by the name of the directory
  using Names = std::set<std::string>;

  // The index of a directory at some time. Whoever changes a session removes it first, and makes
  // another one afterwards.
  class Seal {
   public:
    static std::optional<Seal> of(const std::filesystem::path& directory);
    bool holds(const std::filesystem::path& directory) const;

   private:
    Descriptor index_;  // open, so that no later one can look the same
    std::filesystem::file_time_type changed_;
  };
  struct Listing {
    Sessions sessions;
    std::optional<Seal> seal;  // as long as it holds nothing has changed
  };

  std::shared_ptr<const Listing> last(const std::filesystem::path& directory) const;
  std::shared_ptr<const Listing> unchanged(const std::filesystem::path& directory) const;
  void keep(const std::filesystem::path& directory, Sessions sessions,
            std::optional<Seal> seal) const;
  Sessions list(const std::filesystem::path& directory) const;
  Sessions list_changed(const std::filesystem::path& directory, const Listing* before,
                        const Names& changed) const;
  void look_at(const std::filesystem::path& directory, const Names& names, const Sessions& before,
               Sessions& now) const;
  void write_index(const std::filesystem::path& directory, Sessions sessions) const;

  mutable Watched<std::uint64_t> revision_;
  mutable KeyedMutex<std::filesystem::path> writing_;
  using Listings = BoundedLruMap<std::filesystem::path, std::shared_ptr<const Listing>>;
  mutable Guarded<Listings> listings_{Listings(256)};
};

}  // namespace brask
