// What is written down of the working trees that sessions have for themselves, and what the
// application is told of them.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "sessions/records/execution_target.h"

namespace brask {

struct RegisteredWorktree {
  std::string worktree_id;
  std::optional<std::string> project_workspace_id;
  std::string project_workspace_path;  // the top of the project's own working tree
  std::string path;
  std::optional<std::string> base_ref;  // as it was asked for
  std::string base_commit;
  std::optional<std::string> branch;
  WorktreeLifecycle lifecycle = WorktreeLifecycle::managed;
  std::uint64_t created_at_ms = 0;
  std::vector<std::string> session_ids;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("baseCommit", it.base_commit, required);
    f("baseRef", it.base_ref);
    f("branch", it.branch);
    f("createdAtMs", it.created_at_ms, required);
    f("lifecycle", it.lifecycle, required);
    f("path", it.path, required);
    f("projectWorkspaceId", it.project_workspace_id);
    f("projectWorkspacePath", it.project_workspace_path, required);
    f("sessionIds", it.session_ids);
    f("worktreeId", it.worktree_id, required);
    f.others(it.others);
  }
};

struct WorktreeRegistry {
  std::vector<RegisteredWorktree> entries;
  // By the ids of requests, what they have made. A request that comes again gets the same.
  std::map<std::string, std::string> request_receipts;
  std::uint32_t version = 1;
  JsonObject others;

  // Null when there is none.
  const RegisteredWorktree* find(const std::string& id) const;
  // With what remembers that they were made.
  void forget(const std::set<std::string>& ids);

  static void fields(auto& f, auto& it) {
    f("entries", it.entries);
    f("requestReceipts", it.request_receipts);
    f("version", it.version, required);
    f.others(it.others);
  }
};

struct WorktreeSession {
  std::optional<std::string> workspace_id;
  std::string session_id;
  // The list knows these.
  std::string name = {};
  std::string status = "idle";
  bool archived = false;

  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id);
    f("sessionId", it.session_id);
    f("sessionName", it.name.empty() ? it.session_id : it.name);
    f("status", it.status);
    f("archived", it.archived);
  }
};

struct WorktreeSummary {
  std::optional<std::string> workspace_id;
  std::string worktree_id;
  std::string project_workspace_path;
  std::string path;
  std::string head;
  std::optional<std::string> branch;
  WorktreeLifecycle lifecycle = WorktreeLifecycle::external;
  bool is_main = false;
  bool dirty = false;  // something would be lost with it
  bool locked = false;
  bool missing = false;
  bool has_unpublished_commits = false;  // that no branch and no tag holds
  std::uint64_t associated_session_count = 0;
  std::uint64_t running_session_count = 0;
  std::vector<WorktreeSession> sessions;

  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id);
    f("worktreeId", it.worktree_id);
    f("projectWorkspacePath", it.project_workspace_path);
    f("path", it.path);
    f("head", it.head);
    f("branch", it.branch);
    f("lifecycle", it.lifecycle);
    f("isMain", it.is_main);
    f("dirty", it.dirty);
    f("locked", it.locked);
    f("missing", it.missing);
    f("hasUnpublishedCommits", it.has_unpublished_commits);
    f("associatedSessionCount", it.associated_session_count);
    f("runningSessionCount", it.running_session_count);
    f("sessions", it.sessions);
  }
};

}  // namespace brask
