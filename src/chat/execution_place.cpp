/*
 * Picks the local directory in which a session's tools run. A sign of a remote workspace, in the
 * request's scope or in the stored metadata, makes it throw before a path is looked at, since a
 * remote path could also exist on this machine.
 */
#include "chat/execution_place.h"

#include "base/text/trim.h"

namespace brask {

namespace {

bool says_something(const std::optional<std::string>& text) { return text && !is_blank(*text); }

bool is_remote_id(const std::optional<std::string>& workspace_id) {
  return workspace_id && trim(*workspace_id).starts_with("remote-ws-");
}

}  // namespace

std::filesystem::path execution_root(const SessionScope& scope,
                                     const std::optional<SessionMetadata>& metadata,
                                     const std::filesystem::path& scratch) {
  const SessionMetadata stored = metadata.value_or(SessionMetadata());
  if (says_something(scope.remote_connection_id) || is_remote_host(scope.remote_ssh_host) ||
      says_something(stored.remote_connection_id) || is_remote_host(stored.remote_ssh_host) ||
      is_remote_id(scope.workspace_id) || is_remote_id(stored.workspace_id)) {
    throw Failure(
        "Remote SSH workspace has no authenticated remote-only native execution port; refusing "
        "local execution");
  }
  const Json target = stored.execution_target.value_or(Json());
  for (const char* name : {"rootPath", "root_path"}) {
    const auto root = target[name].text();
    // A root from the execution target counts only if it is a directory now; otherwise the search
    // goes on.
    if (root && std::filesystem::is_directory(trim(*root))) return trim(*root);
  }
  // The session's own workspace goes before the project's, and the scope before what is stored.
  // These paths are returned without a look at the disk.
  for (const auto& path : {scope.workspace_path, stored.workspace_path,
                           scope.project_workspace_path, stored.project_workspace_path}) {
    if (says_something(path)) return trim(*path);
  }
  return scratch;
}

}  // namespace brask
