/*
 * Works out which local workspace and directory a request means, from an optional ID and an
 * optional path. A checkpoint place is either a registered workspace or an existing directory that
 * is not registered; anything else ends in a Failure. The remote check runs before that lookup.
 */
#include "changes/checkpoints/checkpoint_place.h"

#include <filesystem>

#include "base/json/path_text.h"
#include "base/text/filled.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/project.h"

namespace brask {

RequestedWorkspace::RequestedWorkspace(const std::optional<std::string>& id,
                                       const std::optional<std::string>& path)
    : id(filled(id)), path(path_text(path)) {}

void refuse_remote_workspace(const WorkspaceStore& workspaces, const RequestedWorkspace& wanted) {
  auto found = named_workspace(workspaces, wanted.id, wanted.path);
  // The active workspace stands in only when the request gives neither ID nor path; an ID that
  // matches nothing does not fall back to it.
  if (!found && !wanted.id && !wanted.path) found = workspaces.get_active();
  if (found && found->workspace_kind == "remote") throw Failure(kNoneElsewhere);
}

// Finding nothing gives an empty result, while a remote match throws the failure the caller
// supplied.
std::optional<WorkspaceInfoDto> find_local_workspace(const WorkspaceStore& workspaces,
                                                     const RequestedWorkspace& wanted,
                                                     const Failure& remote) {
  const auto& [id, path] = wanted;
  const auto found = named_workspace(workspaces, id, path);
  if (!found) return std::nullopt;
  if (found->has_remote_identity()) throw remote;
  if (path && !fits_workspace(workspaces, *found, *path)) {
    throw Failure("Workspace path does not match its registered ID");
  }
  return found;
}

CheckpointPlace find_checkpoint_place(const WorkspaceStore& workspaces,
                                      const RequestedWorkspace& wanted) {
  refuse_remote_workspace(workspaces, wanted);
  const auto& [id, path] = wanted;
  // The ID takes precedence, and a path given with it is checked for fit below.
  const auto found = id     ? workspaces.find_workspace_any(*id)
                     : path ? named_workspace(workspaces, {}, *path)
                            : workspaces.get_active();
  if (found) {
    if (id && path && !fits_workspace(workspaces, *found, *path)) {
      throw Failure("Requested workspace does not match the session workspace");
    }
    // A requested path that passed the check wins over the registered root.
    return {found->id, path.value_or(found->root_path)};
  }
  std::error_code error;
  // The error code overload returns false instead of throwing when the path can't be examined, so
  // control reaches the failures below.
  if (path && std::filesystem::is_directory(*path, error)) {
    return {id ? *id : workspace_id_of(*path), *path};
  }
  if (id) throw Failure("Workspace not found: " + *id);
  if (path) throw Failure("Unable to resolve local workspace for '" + *path + "'");
  throw Failure("A registered local workspace is required for turn checkpoints");
}

std::string workspace_id_of(const std::string& root) {
  return local_workspace_stable_storage_id(canonical_workspace_root_norm(root));
}

}  // namespace brask
