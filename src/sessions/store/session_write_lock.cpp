/*
 * Finds one lock file for each pair of sessions directory and session id, and takes or probes it.
 * The locks lie beside the sessions directory, not in it.
 */
#include "sessions/store/session_write_lock.h"

#include "base/crypto/hash.h"
#include "base/or_say.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kFailure = "failed to lock Session for writing";

// `sessions` has to be there.
fs::path lock_path(const fs::path& sessions, const std::string& session_id) {
  // Resolves symbolic links, so different paths to one directory lead to the same lock.
  const fs::path directory = fs::canonical(sessions);
  if (!directory.has_relative_path()) {
    throw Failure("Session storage path cannot be a filesystem root: " + directory.string());
  }
  constexpr char kNothing = '\0';
  // The zero characters keep path and id apart. The parentheses matter: a literal plus a char is
  // pointer arithmetic and would drop the first zero, giving another lock name.
  const std::string name =
      "marivex-session-write-v1" + (kNothing + directory.string()) + kNothing + session_id;
  return directory.parent_path() / ".session-write-locks" / (sha256_hex(name) + ".lock");
}

}  // namespace

std::optional<FileLock> try_lock_session(const fs::path& sessions, const std::string& session_id) {
  return or_say(kFailure, [&] {
    fs::create_directories(sessions);
    const fs::path path = lock_path(sessions, session_id);
    fs::create_directories(path.parent_path());
    return FileLock::try_acquire(path);
  });
}

bool is_session_locked(const fs::path& sessions, const std::string& session_id) {
  return or_say(kFailure, [&] {
    if (!fs::exists(sessions)) return false;
    const fs::path path = lock_path(sessions, session_id);
    // A shared probe doesn't shut out other probes.
    return fs::exists(path) && !FileLock::try_acquire(path, FileLockMode::shared);
  });
}

}  // namespace brask
