#include "chat/live/execution_place.h"

#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

bool says_something(const std::optional<std::string>& text) { return text && !is_blank(*text); }

bool is_remote_id(const std::optional<std::string>& workspace_id) {
  return workspace_id && trim(*workspace_id).starts_with("remote-ws-");
}

[[noreturn]] void refuse_remote() {
  throw Failure(
      "Remote SSH workspace has no authenticated remote-only native execution port; refusing "
      "local execution");
}

// Whether a path lies in a workspace of another machine, as far as anybody has written down.
bool is_on_other_machine(const WorkspaceStore& workspaces,
                         const std::optional<WorkspaceInfoDto>& workspace,
                         const std::filesystem::path& path) {
  const WorkspaceExtState remote(workspace_ext_state_path(workspaces.roots()));
  Json request = {{"path", to_utf8(path.native())}};
  if (workspace) request["workspaceId"] = workspace->id;
  return FileRouting(workspaces, remote).ownership(request).host.connection.has_value();
}

}  // namespace

std::filesystem::path execution_root(const WorkspaceStore& workspaces, const SessionScope& scope,
                                     const std::optional<SessionMetadata>& metadata,
                                     const std::filesystem::path& scratch) {
  const SessionMetadata stored = metadata.value_or(SessionMetadata());
  const auto requested = workspaces.find_workspace_any(scope.workspace_id.value_or(""));
  if (says_something(scope.remote_connection_id) || is_remote_host(scope.remote_ssh_host) ||
      says_something(stored.remote_connection_id) || is_remote_host(stored.remote_ssh_host) ||
      is_remote_id(scope.workspace_id) || is_remote_id(stored.workspace_id) ||
      (requested && requested->has_remote_identity())) {
    refuse_remote();
  }
  const Json target = stored.execution_target.value_or(Json());
  for (const char* name : {"rootPath", "root_path"}) {
    const auto root = target[name].text();
    if (root && std::filesystem::is_directory(trim(*root))) return trim(*root);
  }
  using Path = std::optional<std::string>;
  const auto active = workspaces.get_active();
  Path root;
  for (const Path& path :
       {scope.workspace_path, requested ? Path(requested->root_path) : Path(),
        stored.workspace_path, scope.project_workspace_path, stored.project_workspace_path,
        active ? Path(active->root_path) : Path()}) {
    if (!says_something(root)) root = path;
  }
  if (!says_something(root)) return scratch;
  const std::filesystem::path place = trim(*root);
  if (is_on_other_machine(workspaces, requested, place)) refuse_remote();
  return place;
}

void refuse_other_machines(const Json& request) {
  for (const char* name :
       {"remoteConnectionId", "remote_connection_id", "remoteSshHost", "remote_ssh_host"}) {
    if (!request[name].is_null()) refuse_remote();
  }
  for (const char* name :
       {"workspaceId", "workspace_id", "projectWorkspaceId", "project_workspace_id"}) {
    if (const auto id = request[name].text(); id && is_remote_id(std::string(*id))) refuse_remote();
  }
}

}  // namespace brask
