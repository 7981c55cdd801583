#include "orchestration/workspace_scope.h"

#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/utf8.h"
#include "orchestration/loopback_access.h"
#include "settings/assistant_workspaces.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

[[noreturn]] void refuse(const char* text, const std::string& path) {
  throw JsonRpcError(ToolCode::kForbidden, fill_in(text, path));
}

}  // namespace

WorkspaceScope workspace_scope(const WorkspaceStore& workspaces, const ToolCaller& caller) {
  const Project project = project_of(workspaces, caller.root);
  WorkspaceScope scope{.root = caller.root, .project = project.root};
  scope.is_assistant = is_local_assistant_workspace_path(workspaces.roots(), scope.root);
  const auto record = workspaces.find_workspace_any(project.id);
  if (!record || record->has_remote_identity()) return scope;
  const auto opened = workspaces.find_workspace_by_path(to_utf8(scope.root.native()));
  scope.workspace_id = opened ? opened->id : project.id;
  scope.project_id = project.id;
  scope.is_assistant |= record->is_assistant();
  if (!scope.is_assistant) return scope;
  for (const auto& name : {filled(record->assistant_id), filled(record->id)}) {
    if (name) scope.assistant_names.push_back(*name);
  }
  return scope;
}

std::filesystem::path authorize_workspace_root(const WorkspaceStore& workspaces,
                                               const WorkspaceScope& scope,
                                               const std::string& wanted, bool any) {
  const auto directory = canonical_root(wanted);
  std::error_code error;
  if (!directory || !std::filesystem::is_directory(*directory, error)) {
    refuse("workspace {} is not an accessible local path", wanted);
  }
  if (*directory == scope.root) return *directory;
  const auto record = workspaces.find_workspace_by_path(wanted);
  if (record &&
      (record->has_remote_identity() || equal_ignoring_case(record->workspace_kind, "remote"))) {
    throw JsonRpcError(ToolCode::kForbidden,
                       "Brask orchestration is unsupported for remote workspaces");
  }
  const std::filesystem::path root = record ? std::filesystem::path(record->root_path) : *directory;
  if (any) return root;
  const Project project = project_of(workspaces, root);
  if (!project.is_listed) refuse("workspace {} is not a registered local workspace", wanted);
  if (scope.project_id != project.id) {
    refuse("workspace {} is outside this MCP server's workspace", wanted);
  }
  return root;
}

bool may_work_in(const WorkspaceStore& workspaces, const WorkspaceScope& scope,
                 const std::string& directory, bool any) {
  try {
    authorize_workspace_root(workspaces, scope, directory, any);
    return true;
  } catch (const JsonRpcError&) {
    return false;
  }
}

}  // namespace brask
