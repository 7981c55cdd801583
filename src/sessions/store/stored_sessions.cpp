/*
 * Finds the directory of a session and locks it for a save, and lists the sessions that belong to
 * a scope. A session that is stored already decides its directory; the scope decides for a new
 * one.
 */
#include "sessions/store/stored_sessions.h"

namespace brask {

namespace fs = std::filesystem;

fs::path StoredSessions::directory_to_save(const std::string& session_id,
                                           const SessionScope& scope) {
  auto directory = directories.find(session_id, scope);
  return directory ? *std::move(directory) : directories.for_writing(scope);
}

StoredSessions::LockedDirectory StoredSessions::lock_to_save(const std::string& session_id,
                                                             const SessionScope& scope) {
  while (true) {
    fs::path directory = directory_to_save(session_id, scope);
    auto lock = metadata.lock(directory);
    // The session may have moved while we waited for the lock, so its directory is looked up again
    // under it. If it differs, this lock is released at the end of the round and the next round
    // tries the new directory.
    if (directory_to_save(session_id, scope) == directory) {
      return {std::move(directory), std::move(lock)};
    }
  }
}

// Here a directory has the sessions of one project. Other machines may share one.
std::vector<SessionRecord> StoredSessions::sessions_in(const fs::path& directory,
                                                       const SessionScope& scope) const {
  auto sessions = metadata.read_all(directory);
  if (scope.is_remote()) {
    std::erase_if(sessions, [&](const SessionRecord& it) { return !homes.fits(*it, scope); });
  }
  return sessions;
}

}  // namespace brask
