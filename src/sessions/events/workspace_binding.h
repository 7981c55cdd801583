// SessionWorkspaceBinding: where a session works.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

enum class SessionExecutionTargetKind { local, managed_worktree, existing_worktree };
// The words are camelCase and the enumerators aren't, so they match by position alone:
// managed_worktree is 1, and managedWorktree stands at index 1.
constexpr auto words(SessionExecutionTargetKind) {
  return std::array{"local", "managedWorktree", "existingWorktree"};
}

enum class WorktreeLifecycle { managed, permanent, external };
constexpr auto words(WorktreeLifecycle) { return std::array{"managed", "permanent", "external"}; }

// The folder in which a session's agents run: its workspace, or a worktree of it.
struct SessionExecutionTarget {
  // The braces make this local, the value 0, in a target that nobody filled in.
  SessionExecutionTargetKind kind{};
  std::optional<std::string> worktree_id;
  std::string root_path;
  std::optional<std::string> base_ref;
  std::optional<std::string> base_commit;
  std::optional<std::string> branch;
  std::optional<WorktreeLifecycle> lifecycle;

  // Only kind and rootPath are marked required, so a target can be given without details of a
  // worktree.
  static void fields(auto& f, auto& it) {
    f("kind", it.kind, required);
    f("worktreeId", it.worktree_id);
    f("rootPath", it.root_path, required);
    f("baseRef", it.base_ref);
    f("baseCommit", it.base_commit);
    f("branch", it.branch);
    f("lifecycle", it.lifecycle);
  }
};

struct SessionWorkspaceBinding {
  std::optional<std::string> workspace_path;
  std::optional<std::string> project_workspace_path;  // another one when that is a worktree
  std::optional<SessionExecutionTarget> execution_target;
  std::optional<std::string> workspace_id;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> remote_ssh_host;

  // The caller chooses the marks for all six members. SessionCreated passes required_in_array;
  // with f and it alone the pack is empty and each key is listed without a mark. The marks stop at
  // this level, as SessionExecutionTarget::fields takes none.
  static void fields(auto& f, auto& it, auto... marks) {
    f("workspace_path", it.workspace_path, marks...);
    f("project_workspace_path", it.project_workspace_path, marks...);
    f("execution_target", it.execution_target, marks...);
    f("workspace_id", it.workspace_id, marks...);
    f("remote_connection_id", it.remote_connection_id, marks...);
    f("remote_ssh_host", it.remote_ssh_host, marks...);
  }
};

}  // namespace brask
