// BindingRules: the one answer to "which permission rules bind this agent?", wherever it works and
// whoever asks it.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/judge.h"
#include "chat/requests/project_permissions.h"
#include "sessions/place/work_place.h"
#include "workspaces/files/file_routing.h"

namespace brask {

class ConfigStore;

// For any number of tasks.
class BindingRules {
 public:
  // All have to outlive it.
  BindingRules(const ConfigStore& config, const ProjectPermissions& permissions,
               const WorkspaceStore& workspaces, const FileRouting& files)
      : config_(config), permissions_(permissions), workspaces_(workspaces), files_(files) {}

  // The rules that the user has for all projects and for the agent, and behind them those of each
  // project that the work is about: all around the place, and those that the session was told to
  // work on from there. Throws Failure when any can't be read.
  PermissionRuleLists of(std::string_view agent, const WorkPlace& place,
                         const std::string& session = {}) const;
  // The same for a directory of this machine.
  PermissionRuleLists of(std::string_view agent, const std::filesystem::path& directory,
                         const std::string& session = {}) const;

  // The directories of projects that a session at home has orders for. Set before the daemon
  // starts.
  std::function<std::vector<std::string>(const std::string& session)> orders;

 private:
  const ConfigStore& config_;
  const ProjectPermissions& permissions_;
  const WorkspaceStore& workspaces_;
  const FileRouting& files_;
};

// With all that they need, for programs that have no other use for it.
class StoredRules {
 public:
  StoredRules(const StorageRoots& roots, const ConfigStore& config)
      : permissions_(project_permissions_path(roots)),
        workspaces_(roots),
        elsewhere_(workspace_ext_state_path(roots)),
        files_(workspaces_, elsewhere_),
        all(config, permissions_, workspaces_, files_) {}

 private:
  const ProjectPermissions permissions_;
  const WorkspaceStore workspaces_;
  const WorkspaceExtState elsewhere_;
  const FileRouting files_;

 public:
  const BindingRules all;
};

}  // namespace brask
