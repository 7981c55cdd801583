// SessionScope: the workspace whose sessions a caller means, as far as it says so.
#pragma once

#include <optional>
#include <string>

#include "base/rpc/call.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// Whether the name of a host means another machine: it's neither missing, empty nor "localhost".
bool is_remote_host(const std::optional<std::string>& host);

struct SessionScope {
  std::optional<std::string> workspace_id;
  std::optional<std::string> workspace_path;
  // The workspace whose runtime directory holds the sessions: for a worktree, the one
  // that it was made from.
  std::optional<std::string> project_workspace_id;
  std::optional<std::string> project_workspace_path;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> remote_ssh_host;

  // What the parameters of a call say.
  static SessionScope of(const Call& call);

  bool names_workspace() const {
    return workspace_id || workspace_path || project_workspace_id || project_workspace_path;
  }
  bool is_remote() const { return remote_connection_id || is_remote_host(remote_ssh_host); }

  // Tells a session where it belongs, as far as it doesn't know yet.
  void fill(SessionMetadata& session) const;
};

}  // namespace brask
