// SessionHomes: whose a session is. The one answer for listing, searching, archiving, deleting and
// speaking.
#pragma once

#include <optional>
#include <string>

#include "sessions/records/session_metadata.h"
#include "sessions/store/session_scope.h"
#include "ssh/saved_connections.h"

namespace brask {

// Scopes are complete here.
class SessionHomes {
 public:
  explicit SessionHomes(const StorageRoots& roots) : connections_(roots) {}

  // Whether a request for the scope can mean the session. On this machine the directory decides,
  // elsewhere the connection and the directory, whatever ids the workspace has had.
  bool fits(const SessionMetadata& session, const SessionScope& scope) const;

  // Whether several connections lead to where the session was, and its own is gone. Nobody can tell
  // then whose it is.
  bool is_claimed_by_several(const SessionMetadata& session) const;

  // For who is about to speak in a session. When its own directories are gone, or its connection,
  // or that leads to another host now, this is the scope with the host of today: the session goes
  // over to that workspace. Nothing when all stays as it was.
  std::optional<SessionScope> new_home(const SessionMetadata& session, SessionScope scope) const;

 private:
  std::optional<std::string> host_of(const std::string& connection) const;
  bool takes_over(const SessionMetadata& session, const SessionScope& scope) const;

  const SavedConnections connections_;
};

// Whether the session works on another machine, by its record.
bool is_elsewhere(const SessionMetadata& session);

}  // namespace brask
