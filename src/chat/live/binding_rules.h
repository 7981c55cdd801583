// The permission rules that bind the agent of a session, whoever runs it.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "chat/requests/session_permissions.h"

namespace brask {

class ConfigStore;
class WorkspaceStore;
struct SessionMetadata;
struct SessionParts;
struct WorkingDirectory;

// The workspaces whose rules count: the session's own, and the project whose data that shares.
std::set<std::string> ruling_projects(const WorkspaceStore& workspaces,
                                      const std::optional<std::string>& workspace_id,
                                      const std::optional<SessionMetadata>& session,
                                      const WorkingDirectory& directory);

// The rules that the user has for all projects, and behind them those of `projects`. Throws Failure
// when one can't be read.
PermissionRuleLists binding_rules(const ConfigStore& config, const SessionParts& parts,
                                  const std::set<std::string>& projects, std::string_view agent);

}  // namespace brask
