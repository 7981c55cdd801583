/*
 * Turns the parameters of a call into a scope, each of them known by a snake_case and a camelCase
 * name, and hands the places of a scope on to session records. What a record already says wins
 * over the scope, so filling in closes gaps and moves nothing.
 */
#include "sessions/store/session_scope.h"

#include "base/json/path_text.h"
#include "base/text/ascii.h"

namespace brask {

SessionScope SessionScope::of(const Call& call) {
  return {.workspace_id = call.optional_deciding_text("workspace_id", "workspaceId"),
          .workspace_path = deciding_path(call.params(), {"workspace_path", "workspacePath"}),
          .project_workspace_id =
              call.optional_deciding_text("project_workspace_id", "projectWorkspaceId"),
          .project_workspace_path =
              deciding_path(call.params(), {"project_workspace_path", "projectWorkspacePath"}),
          .remote_connection_id =
              call.optional_deciding_text("remote_connection_id", "remoteConnectionId"),
          .remote_ssh_host = call.optional_deciding_text("remote_ssh_host", "remoteSshHost")};
}

bool is_remote_host(const std::optional<std::string>& host) {
  return host && !host->empty() && !equal_ignoring_case(*host, "localhost");
}

void SessionScope::fill(SessionMetadata& session) const {
  const auto fill_in = [](std::optional<std::string>& member, auto&... sources) {
    ((member = member ? member : sources), ...);
  };
  fill_in(session.workspace_id, workspace_id);
  // Sources are tried from left to right. With workspace_id "a" and no project id in the scope, an
  // empty record gets "a" for both ids.
  fill_in(session.project_workspace_id, project_workspace_id, workspace_id);
  fill_in(session.workspace_path, workspace_path);
  fill_in(session.project_workspace_path, project_workspace_path, workspace_path);
  fill_in(session.remote_connection_id, remote_connection_id);
  fill_in(session.remote_ssh_host, remote_ssh_host);
  fill_in(session.workspace_hostname, remote_ssh_host);
  // Comes last, so that a host in the scope wins over this default.
  if (!session.workspace_hostname) session.workspace_hostname = "localhost";
}

}  // namespace brask
