// Which workspace a request about checkpoints means. They are kept of directories on this machine
// only.
#pragma once

#include <optional>
#include <string>

#include "base/failure.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

struct CheckpointPlace {
  std::string workspace_id;
  std::string root;
};

inline constexpr const char* kNoneElsewhere =
    "Turn checkpoints and workspace rewind are unsupported for remote workspaces";

// The workspace as a request names it; blank texts count as missing.
struct RequestedWorkspace {
  std::optional<std::string> id;
  std::optional<std::string> path;

  RequestedWorkspace(const std::optional<std::string>& id, const std::optional<std::string>& path);
};

// Throws Failure when the workspace is on another machine.
void refuse_remote_workspace(const WorkspaceStore& workspaces, const RequestedWorkspace& wanted);

// The workspace in the catalogue that is named by its id, or else by its path. Throws `remote` when
// it is on another machine, and Failure when a path beside the id is another's.
std::optional<WorkspaceInfoDto> find_local_workspace(const WorkspaceStore& workspaces,
                                                     const RequestedWorkspace& wanted,
                                                     const Failure& remote);

// The workspace, or the active one when none is named. Throws Failure.
CheckpointPlace find_checkpoint_place(const WorkspaceStore& workspaces,
                                      const RequestedWorkspace& wanted);

// The id of a directory that isn't in the catalogue.
std::string workspace_id_of(const std::string& root);

}  // namespace brask
