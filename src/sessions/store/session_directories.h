// SessionDirectories: where the sessions of each workspace lie. Those of a workspace
// with a known path are in its runtime directory, all others in a "bucket" below the
// user's data.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/files/json_file.h"
#include "sessions/records/session_files.h"
#include "sessions/store/session_scope.h"
#include "settings/storage_roots.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// Every directory of sessions.
std::vector<std::filesystem::path> all_session_directories(const StorageRoots& roots);

// Directories are made by those who write into them. "scopes.json" remembers which
// workspace has which, for callers who know only its id. Several processes may use it.
class SessionDirectories {
 public:
  explicit SessionDirectories(const WorkspaceStore& workspaces);

  // The scope with what the catalogue knows of its workspace. If that doesn't know the id, an
  // earlier scope may have had the path and the host.
  SessionScope complete(SessionScope scope) const;

  // The catalogue that scopes are completed from.
  const WorkspaceStore& workspaces() const { return workspaces_; }

  // The directory for the sessions of that workspace.
  std::filesystem::path of(const SessionScope& scope);
  // All that may hold some: on another machine these are also the ones from when the connection has
  // led to another host, and those of other connections to the same. of() comes first.
  std::vector<std::filesystem::path> all_of(const SessionScope& scope);
  // The same for those who are about to write: "scopes.json" is up to date then.
  std::filesystem::path for_writing(const SessionScope& scope);

  // The directory that holds the session: the one of the scope, else whichever does.
  std::optional<std::filesystem::path> find(const std::string& session_id,
                                            const SessionScope& scope);

  // Where those sign in who write turns into a directory of sessions.
  std::filesystem::path turn_writers(const std::filesystem::path& sessions) const;

  // The name of the bucket that a directory of sessions is, and what earlier scopes have said of
  // its workspace.
  static std::string bucket_of(const std::filesystem::path& directory);
  SessionScope scope_of(const std::filesystem::path& directory) const;

  std::vector<std::filesystem::path> all() const { return all_session_directories(roots_); }

 private:
  struct Place {
    std::string bucket;
    std::filesystem::path directory;
  };
  Place place_of(const SessionScope& scope) const;
  bool shares_sessions(const std::filesystem::path& older, const std::string& workspace) const;
  void remember(const std::string& bucket, const SessionScope& scope);
  void save();
  // Takes in what other windows have saved since: one may have found out which machine a connection
  // leads to, and the chats there lie by its name.
  void hear_others() const;

  struct Known {
    ScopeRegistry registry;
    std::optional<JsonFileStamp> heard;  // "scopes.json" as it was read last
    std::uint64_t changes = 0;
    std::uint64_t saved = 0;  // how many of them
  };

  const StorageRoots roots_;
  const std::filesystem::path root_;
  const WorkspaceStore& workspaces_;
  mutable Guarded<Known> known_;
  FairMutex saving_;
  // The sessions at the older places of workspaces, by their paths, when all were their own.
  mutable Guarded<std::map<std::string, std::vector<std::filesystem::path>>> unshared_;
};

}  // namespace brask
