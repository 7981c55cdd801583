// ProjectPermissions: what the application notes of permissions in each workspace. Of that,
// sessions there obey the rules that forbid something or have the user asked.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "base/rpc/router.h"
#include "settings/config/permission_config.h"
#include "settings/storage_roots.h"

namespace brask {

// Found again by `action` and `resource` together, compared as exact text. `strict_rules()`
// doesn't look at grants.
struct ProjectPermissionGrantRecord {
  std::string project_id;
  std::string action;
  std::string resource;
  std::uint64_t created_at_ms = 0;

  static void fields(auto& f, auto& it) {
    f("action", it.action, required);
    f("createdAtMs", it.created_at_ms, required);
    f("projectId", it.project_id, required);
    f("resource", it.resource, required);
  }
};

// `effect` stays the text that was written, so that a word nobody can read doesn't make the whole
// file unreadable. It's turned into an effect where it's used.
struct ProjectPermissionRuleRecord {
  std::string action;
  std::string resource;
  std::string effect;

  // Tells a rule that was saved before from a new or edited one, which has to be checked. A new
  // member is compared too.
  bool operator==(const ProjectPermissionRuleRecord&) const = default;
  static void fields(auto& f, auto& it) {
    f("action", it.action, required);
    f("resource", it.resource, required);
    f("effect", it.effect, required);
  }
};

// The members stand in the order in which `note()` names them, which designated initializers
// demand.
struct ProjectPermissionAuditRecord {
  std::string audit_id;
  std::string project_id;
  std::string action;
  std::string resource;
  std::string outcome;
  std::uint64_t timestamp_ms = 0;
  std::optional<std::string> detail;

  static void fields(auto& f, auto& it) {
    f("action", it.action, required);
    f("auditId", it.audit_id, required);
    f("detail", it.detail);
    f("outcome", it.outcome, required);
    f("projectId", it.project_id, required);
    f("resource", it.resource, required);
    f("timestampMs", it.timestamp_ms, required);
  }
};

// None of its parts is required. An empty `revision` is given out as "0", and the first save of
// rules makes it "1".
struct ProjectPermissionBucket {
  std::vector<ProjectPermissionAuditRecord> audit;
  std::vector<ProjectPermissionGrantRecord> grants;
  std::string revision;  // of the rules
  std::vector<ProjectPermissionRuleRecord> rules;

  static void fields(auto& f, auto& it) {
    f("audit", it.audit);
    f("grants", it.grants);
    f("revision", it.revision);
    f("rules", it.rules);
  }
};

struct ProjectPermissionsFile {
  std::map<std::string, ProjectPermissionBucket> projects;  // by workspace

  static void fields(auto& f, auto& it) { f("projects", it.projects); }
};
using ProjectPermissions = SavedDocument<ProjectPermissionsFile>;

// One file under the user's root for all workspaces, not one in each of them.
inline std::filesystem::path project_permissions_path(const StorageRoots& roots) {
  return roots.user_root / "chat_ai" / "project_permissions.json";
}

// Throws Failure when the file can't be read.
std::vector<PermissionRule> strict_rules(const ProjectPermissions& permissions,
                                         const std::string& workspace_id);

// `permissions` has to outlive the router.
void add_project_permission_commands(Router& router, ProjectPermissions& permissions);

}  // namespace brask
