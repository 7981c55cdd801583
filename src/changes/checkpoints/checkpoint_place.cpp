#include "changes/checkpoints/checkpoint_place.h"

#include <filesystem>

#include "base/failure.h"
#include "base/text/filled.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace {

bool is_directory(const std::string& path) {
  std::error_code error;
  return std::filesystem::is_directory(path, error);
}

CheckpointPlace local(const WorkspaceInfoDto& workspace) {
  if (workspace.workspace_kind == "remote") throw Failure(kNoneElsewhere);
  return {workspace.id, workspace.root_path};
}

}  // namespace

RequestedWorkspace::RequestedWorkspace(const std::optional<std::string>& id,
                                       const std::optional<std::string>& path)
    : id(filled(id)), path(filled(path)) {}

void refuse_remote_workspace(const WorkspaceStore& workspaces, const RequestedWorkspace& wanted) {
  auto found = wanted.id ? workspaces.find_workspace_any(*wanted.id) : std::nullopt;
  if (!found && wanted.path) {
    found = workspaces.find_workspace_by_path(*wanted.path);
    if (!found && is_directory(*wanted.path)) return;
  }
  if (!found) found = workspaces.get_active();
  if (found) local(*found);
}

std::optional<WorkspaceInfoDto> find_local_workspace(const WorkspaceStore& workspaces,
                                                     const RequestedWorkspace& wanted,
                                                     const Failure& remote) {
  const auto& [id, path] = wanted;
  auto found = id     ? workspaces.find_workspace_any(*id)
               : path ? workspaces.find_workspace_by_path(*path)
                      : std::nullopt;
  if (!found) return std::nullopt;
  if (found->has_remote_identity()) throw remote;
  if (path && !same_workspace_path(*path, found->root_path)) {
    throw Failure("Workspace path does not match its registered ID");
  }
  return found;
}

CheckpointPlace find_checkpoint_place(const WorkspaceStore& workspaces,
                                      const RequestedWorkspace& wanted) {
  refuse_remote_workspace(workspaces, wanted);
  const auto& [id, path] = wanted;
  if (id) {
    if (const auto found = workspaces.find_workspace_any(*id)) {
      if (path && !same_workspace_path(*path, found->root_path)) {
        throw Failure("Requested workspace does not match the session workspace");
      }
      return local(*found);
    }
    if (path && is_directory(*path)) return {*id, *path};
    throw Failure("Workspace not found: " + *id);
  }
  if (path) {
    if (const auto found = workspaces.find_workspace_by_path(*path)) return local(*found);
    if (is_directory(*path)) return {workspace_id_of(*path), *path};
    throw Failure("Unable to resolve local workspace for '" + *path + "'");
  }
  if (const auto active = workspaces.get_active()) return local(*active);
  throw Failure("A registered local workspace is required for turn checkpoints");
}

std::string workspace_id_of(const std::string& root) {
  return local_workspace_stable_storage_id(canonical_workspace_root_norm(root));
}

}  // namespace brask
