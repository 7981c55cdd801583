// StoredSessions: the files of all sessions. The SessionStore and the SessionTurns work on the
// same.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "sessions/store/deletion_notes.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/session_directories.h"
#include "sessions/store/session_home.h"

namespace brask {

// For any task. Every call may throw Failure.
struct StoredSessions {
  explicit StoredSessions(const WorkspaceStore& workspaces)
      : directories(workspaces),
        homes(workspaces.roots()),
        deletions(workspaces.roots().user_root / "sessions" / "deleted"),
        engine(EngineSessions::below(workspaces.roots().user_root)) {}

  // These two are for a complete scope. A session stays where it is, whatever the scope says of its
  // workspace this time.
  std::filesystem::path directory_to_save(const std::string& session_id, const SessionScope& scope);
  // The directory to save the session in, locked. It may have moved while others had the lock.
  struct LockedDirectory {
    std::filesystem::path path;
    MetadataFiles::Lock lock;
  };
  LockedDirectory lock_to_save(const std::string& session_id, const SessionScope& scope);

  // Those in a directory that belong to the scope, which is complete.
  std::vector<SessionRecord> sessions_in(const std::filesystem::path& directory,
                                         const SessionScope& scope) const;

  SessionDirectories directories;
  const SessionHomes homes;
  const MetadataFiles metadata;
  const DeletionNotes deletions;
  const EngineSessions engine;
};

}  // namespace brask
