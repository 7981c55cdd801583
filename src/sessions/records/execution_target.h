// SessionExecutionTarget: the folder in which a session's agents run.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

// The words below stand in the order of the enumerators, so a new kind needs its word at the same
// place. is_unpublished_draft compares with the text "local" itself and has to follow if that word
// changes.
enum class SessionExecutionTargetKind { local, managed_worktree, existing_worktree };
constexpr auto words(SessionExecutionTargetKind) {
  return std::array{"local", "managedWorktree", "existingWorktree"};
}

enum class WorktreeLifecycle { managed, permanent, external };
constexpr auto words(WorktreeLifecycle) { return std::array{"managed", "permanent", "external"}; }

// Its workspace, or a worktree of it.
struct SessionExecutionTarget {
  // Starts as local, the enumerator with value 0; in JSON the member is required.
  SessionExecutionTargetKind kind{};
  std::optional<std::string> worktree_id;
  std::string root_path;
  std::optional<std::string> base_ref;
  std::optional<std::string> base_commit;
  std::optional<std::string> branch;
  std::optional<WorktreeLifecycle> lifecycle;

  // Just the kind and the root path have to be there.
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

}  // namespace brask
