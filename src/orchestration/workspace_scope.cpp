#include "orchestration/workspace_scope.h"

#include <algorithm>

#include "base/files/canonical_text.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/utf8.h"
#include "orchestration/loopback_access.h"
#include "settings/assistant_workspaces.h"

namespace brask {

namespace {

[[noreturn]] void refuse(const char* text, const std::string& path) {
  throw JsonRpcError(ToolCode::kForbidden, fill_in(text, path));
}

// The user may have opened the directory by a link.
std::optional<WorkspaceInfoDto> record_of(const WorkspaceStore& workspaces,
                                          const std::filesystem::path& root) {
  const std::string path = to_utf8(root.native());
  if (auto found = workspaces.find_workspace_by_path(path)) return found;
  try {
    const auto catalog = workspaces.catalog_snapshot();
    for (const auto& [id, record] : catalog->workspaces) {
      if (!record.has_remote_identity() && canonical_text(record.root_path) == path) return record;
    }
  } catch (const Failure&) {
    // Without a catalogue the directory stands for itself.
  }
  return std::nullopt;
}

}  // namespace

WorkspaceScope workspace_scope(const WorkspaceStore& workspaces, const ToolCaller& caller) {
  WorkspaceScope scope{.root = caller.root, .project = caller.root};
  scope.is_assistant = is_local_assistant_workspace_path(workspaces.roots(), scope.root);
  const auto record = record_of(workspaces, scope.root);
  if (!record || record->has_remote_identity()) return scope;
  scope.workspace_id = scope.project_id = record->id;
  if (const auto project = workspaces.resolve_project_storage_info(record->id)) {
    scope.project_id = project->id;
    scope.project = project->root_path;
  }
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
  if (!record) {
    if (any) return *directory;
    refuse("workspace {} is not a registered local workspace", wanted);
  }
  if (record->has_remote_identity() || equal_ignoring_case(record->workspace_kind, "remote")) {
    throw JsonRpcError(ToolCode::kForbidden,
                       "Brask orchestration is unsupported for remote workspaces");
  }
  if (any) return record->root_path;
  const auto project = workspaces.resolve_project_storage_info(record->id);
  if (scope.project_id != (project ? project->id : record->id)) {
    refuse("workspace {} is outside this MCP server's workspace", wanted);
  }
  return record->root_path;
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
