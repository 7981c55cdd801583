// CronJobTarget: where a prompt goes that nobody types: into a session, or into a new one.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/record.h"

namespace brask {

// A workspace as the application knows it.
struct CronWorkspaceRef {
  std::optional<std::string> workspace_id;
  std::string workspace_path;
  std::optional<std::string> project_workspace_path;  // when the path is one of its worktrees
  std::optional<Json> execution_target;               // the application's own
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> remote_ssh_host;

  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id);
    f("workspacePath", it.workspace_path, omit_if(it.workspace_path.empty()));
    f("projectWorkspacePath", it.project_workspace_path);
    f("executionTarget", it.execution_target);
    f("remoteConnectionId", it.remote_connection_id);
    f("remoteSshHost", it.remote_ssh_host);
  }
  bool operator==(const CronWorkspaceRef&) const = default;
};

struct CronLaunchSpec {
  std::string agent_type = "Standard";
  std::optional<std::string> model_id;

  static void fields(auto& f, auto& it) {
    f("agentType", it.agent_type);
    f("modelId", it.model_id);
  }
  bool operator==(const CronLaunchSpec&) const = default;
};

struct SessionTarget {
  static constexpr std::string_view tag = "session";

  std::string session_id;
  CronWorkspaceRef workspace;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("workspace", it.workspace, required);
  }
  bool operator==(const SessionTarget&) const = default;
};

// Each prompt begins a session there.
struct WorkspaceTarget {
  static constexpr std::string_view tag = "workspace";

  CronWorkspaceRef workspace;
  CronLaunchSpec launch;

  static void fields(auto& f, auto& it) {
    f("workspace", it.workspace, required);
    f("launch", it.launch);
  }
  bool operator==(const WorkspaceTarget&) const = default;
};

struct CronJobTarget : Tagged<"kind", SessionTarget, WorkspaceTarget> {
  using Tagged::Tagged;

  const CronWorkspaceRef& workspace() const {
    return std::visit([](const auto& kind) -> const CronWorkspaceRef& { return kind.workspace; },
                      *this);
  }
};

// Throws Failure with what the user has to mend.
void validate_cron_target(const CronJobTarget& target);

// Whether it is the workspace that all of these mean; blank ones mean any.
bool cron_workspace_matches(const CronWorkspaceRef& workspace,
                            const std::optional<std::string>& workspace_id,
                            const std::optional<std::string>& workspace_path,
                            const std::optional<std::string>& remote_connection_id);

}  // namespace brask
