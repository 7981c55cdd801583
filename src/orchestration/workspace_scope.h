// WorkspaceScope: what belongs to the workspace that an agent works in.
#pragma once

#include "orchestration/server_tool.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// As the catalogue has it at that moment. It is looked up for each call, so agents see at once what
// the user has opened or closed.
struct WorkspaceScope {
  std::filesystem::path root;
  std::optional<std::string> workspace_id;
  std::optional<std::string> project_id;  // whose data the workspace shares
  std::filesystem::path project;          // its directory, which may be that of another worktree
  // That of an assistant, who may work anywhere on this machine.
  bool is_assistant = false;
  std::vector<std::string> assistant_names = {};  // by which the Chief knows him
};

WorkspaceScope workspace_scope(const WorkspaceStore& workspaces, const ToolCaller& caller);

// The directory that an agent names, if he may work there: his own, one of the same project, and
// for an assistant any. Throws JsonRpcError for others, and for those on other machines.
std::filesystem::path authorize_workspace_root(const WorkspaceStore& workspaces,
                                               const WorkspaceScope& scope,
                                               const std::string& wanted, bool any);
// Whether authorize_workspace_root() would let an agent work there.
bool may_work_in(const WorkspaceStore& workspaces, const WorkspaceScope& scope,
                 const std::string& directory, bool any);

}  // namespace brask
