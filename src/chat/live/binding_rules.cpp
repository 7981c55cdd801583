/*
 * Collects the ids of the workspaces that have a say over a session, and then the rule lists that
 * belong to them. The ids come from the caller, the session's metadata and the directory; the set
 * keeps each one once, however many of these name it.
 */
#include "chat/live/binding_rules.h"

#include "chat/live/session_parts.h"
#include "sessions/records/session_metadata.h"
#include "settings/config/config_store.h"
#include "settings/config/global_config.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

std::set<std::string> ruling_projects(const WorkspaceStore& workspaces,
                                      const std::optional<std::string>& workspace_id,
                                      const std::optional<SessionMetadata>& session,
                                      const WorkingDirectory& directory) {
  std::set<std::string> ids;
  if (workspace_id) ids.insert(*workspace_id);
  if (session) {
    for (const auto& id : {session->workspace_id, session->project_workspace_id}) {
      if (id) ids.insert(*id);
    }
  }
  const auto here = directory.here();
  const auto record = here ? workspaces.find_workspace_by_path(here->native()) : std::nullopt;
  if (record) ids.insert(record->id);
  // Goes through a copy, since the loop adds to ids: only the workspaces collected so far are
  // resolved, not the projects found on the way.
  for (const std::string& id : std::set(ids)) {
    if (const auto project = workspaces.resolve_project_storage_info(id)) ids.insert(project->id);
  }
  return ids;
}

PermissionRuleLists binding_rules(const ConfigStore& config, const SessionParts& parts,
                                  const std::set<std::string>& projects, std::string_view agent) {
  // The user's list stays first; those of the projects follow in the order of their ids.
  PermissionRuleLists rules = {config.config()->permission_rules.of(agent)};
  for (const std::string& project : projects) {
    if (parts.project_rules) rules.push_back(parts.project_rules(project));
  }
  return rules;
}

}  // namespace brask
