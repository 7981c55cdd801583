// workspace_root: the directory that a command about a workspace is for.
#pragma once

#include <string>

#include "base/json/first_member.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// That of a workspace the catalogue knows, else what the command names itself, else that of the
// active workspace. Throws Failure when there is none.
inline std::string workspace_root(const Json& params, const WorkspaceStore& workspaces,
                                  MemberNames paths = {"rootPath", "root_path", "workspacePath",
                                                       "path"}) {
  if (const auto id = first_text(params, {"workspaceId", "workspace_id"})) {
    if (const auto workspace = workspaces.find_workspace_any(*id)) return workspace->root_path;
  }
  if (const auto path = first_text(params, paths)) {
    return *path;
  }
  if (const auto active = workspaces.get_active()) return active->root_path;
  throw Failure("Unable to resolve workspace root: provide 'workspaceId' or 'workspacePath'");
}

}  // namespace brask
