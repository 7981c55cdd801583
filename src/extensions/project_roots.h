// ProjectRoots: the directory of the project that a command is about, for those who look for files
// that tools keep there.
#pragma once

#include <filesystem>
#include <optional>

#include "base/rpc/call.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

class ProjectRoots {
 public:
  // All have to outlive it.
  ProjectRoots(const WorkspaceStore& workspaces, const WorkspaceExtState& remote,
               const FileRouting& routing)
      : workspaces_(workspaces), remote_(remote), routing_(routing) {}

  // Nothing when the command names no workspace, or one on another machine. Throws Failure for an
  // id that means nothing.
  std::optional<std::filesystem::path> of(const Call& call) const;
  // Whether the command names a workspace. When it does, and of() still gives nothing, the
  // workspace is on another machine.
  static bool is_named(const Call& call);
  // The directory of the workspace that is open, if it is on this machine.
  std::optional<std::filesystem::path> current() const;
  // For who is about to write in a project. Throws Failure when its folder isn't there.
  void require(const std::filesystem::path& project) const;

 private:
  const WorkspaceStore& workspaces_;
  const WorkspaceExtState& remote_;
  const FileRouting& routing_;
};

}  // namespace brask
