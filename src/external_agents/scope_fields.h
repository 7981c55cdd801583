// The members by which requests about external agents say which workspace they mean.
#pragma once

#include <optional>
#include <string>

#include "base/json/path_text.h"
#include "base/json/record.h"
#include "base/text/filled.h"
#include "sessions/store/session_scope.h"

namespace brask {

// Reads the workspace members of a request under camelCase or snake_case names and turns them into
// a SessionScope. No member is marked required, so a request may leave out any of them, and
// scope() then works with what was given.
struct ScopeFields {
  std::optional<std::string> workspace_id;
  std::optional<std::string> workspace_path;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> remote_ssh_host;

  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id, alias("workspace_id"));
    f("workspacePath", it.workspace_path, alias("workspace_path"));
    f("remoteConnectionId", it.remote_connection_id, alias("remote_connection_id"));
    f("remoteSshHost", it.remote_ssh_host, alias("remote_ssh_host"));
  }

  // The path goes through path_text, the other three through filled. Use this rather than the raw
  // members, which hold the text as it was sent.
  SessionScope scope() const {
    return {.workspace_id = filled(workspace_id),
            .workspace_path = path_text(workspace_path),
            .remote_connection_id = filled(remote_connection_id),
            .remote_ssh_host = filled(remote_ssh_host)};
  }
};

}  // namespace brask
