#include "workspaces/search/index_commands.h"

#include <string>

#include "base/json/first_member.h"
#include "base/log/log.h"
#include "workspaces/search/index_views.h"
#include "workspaces/search/workspace_index.h"
#include "workspaces/search/workspace_root.h"

namespace brask {

namespace {

constexpr const char* kNoCommit = "requires a Git worktree with a HEAD commit";

// The directory that a command is for, if it can have an index.
std::string indexable_root(const Call& call, const ConfigStore& settings,
                           const WorkspaceStore& workspaces) {
  const Json& params = call.params();
  if (const auto id = first_text(params, {"workspaceId", "workspace_id"})) {
    const auto workspace = workspaces.find_workspace_any(*id);
    if (workspace && workspace->has_remote_identity()) {
      throw Failure("Quarrix is not supported for remote workspaces");
    }
  }
  std::string root = workspace_root(params, workspaces);
  if (const auto obstacle = index_obstacle(settings, root)) throw Failure(*obstacle);
  return root;
}

Json repo_status(const Call& call, const ConfigStore& settings, const WorkspaceStore& workspaces) {
  const std::string root = indexable_root(call, settings, workspaces);
  try {
    const WorkspaceIndex index(settings, root);
    const auto status = index.status();
    Json task;
    try {
      if (status.active_task_id) task = view_of(index.task_status(*status.active_task_id));
    } catch (const Failure& failure) {
      log_warning("quarrix", failure.what());  // it may have ended just now
    }
    return {{"repoStatus", view_of(status)},
            {"activeTask", std::move(task)},
            {"autoIndex", {{"decision", "pending"}, {"threshold", 2000}}}};
  } catch (const Failure& failure) {
    const std::string why = failure.what();
    throw Failure(why.find(kNoCommit) == why.npos ? "Failed to get search repository status: " + why
                                                  : std::string("Workspace search ") + kNoCommit);
  }
}

Json build(const Call& call, const ConfigStore& settings, const WorkspaceStore& workspaces,
           bool rebuild) {
  const std::string root = indexable_root(call, settings, workspaces);
  try {
    const WorkspaceIndex index(settings, root);
    const auto task = index.start_build(rebuild);
    return {{"task", view_of(task)}, {"repoStatus", view_of(index.status())}};
  } catch (const Failure& failure) {
    throw Failure(
        (rebuild ? "Failed to rebuild workspace index: " : "Failed to build workspace index: ") +
        std::string(failure.what()));
  }
}

}  // namespace

void add_index_commands(Router& router, const ConfigStore& settings,
                        const WorkspaceStore& workspaces) {
  router.add("search_get_repo_status",
             [&](Call& call) { return repo_status(call, settings, workspaces); });
  router.add("search_build_index",
             [&](Call& call) { return build(call, settings, workspaces, false); });
  router.add("search_rebuild_index",
             [&](Call& call) { return build(call, settings, workspaces, true); });
}

}  // namespace brask
