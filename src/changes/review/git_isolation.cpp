/*
 * Answers whether the workspace of a request lies in a linked git worktree whose branch no other
 * worktree has checked out. root_of() turns the request into a local path, and isolated_branch()
 * compares that path with what git says of the checkout and its worktrees. Each obstacle is thrown
 * as a Failure with its reason. isolation() catches those and makes them an ordinary JSON answer,
 * while exceptions of other types go on to the caller.
 */
#include <algorithm>
#include <filesystem>

#include "base/files/is_within.h"
#include "base/git/worktree_list.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "changes/checkpoints/checkpoint_place.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/review/review_commands.h"
#include "changes/worktrees/project_git.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Where the workspace is on this machine.
std::string root_of(const Json& request, const WorkspaceStore& workspaces) {
  const auto text = [&](MemberNames names) { return filled_deciding_text(request, names); };
  const Failure remote("Git isolation must be checked on the remote workspace host");
  if (text({"remoteConnectionId", "remote_connection_id"}) ||
      text({"remoteSshHost", "remote_ssh_host"})) {
    throw remote;
  }
  const auto id = text({"workspaceId", "workspace_id"});
  const auto path = text({"workspacePath", "workspace_path"});
  if (!id && !path) throw Failure("A workspace ID or absolute workspace path is required");
  const auto workspace = find_local_workspace(workspaces, {id, path}, remote);
  if (id && !workspace) throw Failure("Workspace ID is not registered");
  // The pointer is good here: without a path there must have been an ID, and an ID without a
  // workspace has thrown above.
  return path ? *path : workspace->root_path;
}

// The branch of the linked working tree that the workspace is in; nothing when its HEAD is
// detached. Throws Failure, which says why it is none.
std::optional<std::string> isolated_branch(const Json& request, const WorkspaceStore& workspaces) {
  const std::string root = root_of(request, workspaces);
  std::error_code error;
  if (!root.starts_with('/') || !fs::is_directory(root, error)) {
    throw Failure("The local workspace directory is missing or not absolute");
  }
  const std::string top = project_root(root);
  const fs::path checkout = fs::canonical(top, error);
  if (error) throw Failure("Cannot resolve checkout: " + os_error(error));
  // Both sides are resolved before they are compared, as a link in either one would make the same
  // folder look like another.
  const fs::path place = fs::canonical(root, error);
  if (error || !is_within(place, checkout)) {
    throw Failure("Git resolved a checkout outside the requested workspace");
  }

  const Output listed = project_git(root, kListWorktrees);
  if (!listed.status.success()) throw worktree_failure("git_failed", git_complaint(listed));
  const auto all = read_worktree_list(root, listed.text);
  const auto found = std::ranges::find_if(
      all, [&](const GitWorktreeInfo& it) { return same_workspace_path(it.path, top); });
  if (found == all.end()) throw Failure("Git did not list this checkout as a worktree");
  // Git lists the primary working tree first, so the position alone tells it from the linked ones.
  if (found == all.begin()) {
    throw Failure("The workspace uses the primary checkout, not a linked worktree");
  }
  // An ID of nothing but zeros, as on a branch without commits, leaves no other character to find.
  // An empty one ends up here too.
  if (found->is_prunable || found->head.find_first_not_of('0') == std::string::npos) {
    throw Failure("The linked worktree has no live HEAD");
  }
  // The list includes this worktree, so 1 means that nobody else has the branch. Git allows a
  // second checkout when forced. A detached HEAD has no branch to share and passes.
  if (found->branch && std::ranges::count(all, found->branch, &GitWorktreeInfo::branch) != 1) {
    throw Failure(fill_in("Branch '{}' is checked out in multiple worktrees", *found->branch));
  }
  return found->branch;
}

}  // namespace

Json isolation(const Json& request, const WorkspaceStore& workspaces) {
  try {
    return {{"git_isolated", true},
            {"branch", isolated_branch(request, workspaces)},
            {"message", "Linked worktree with a dedicated branch or detached HEAD"}};
  } catch (const Failure& failure) {
    std::string message = failure.what();
    try {
      // Some failures say it in JSON.
      const Json said = parse_json(message);
      // JSON without a text under "message" leaves the whole of it as the message.
      if (const auto text = said["message"].text()) message = *text;
    } catch (const JsonError&) {
      // The others are texts.
    }
    return {{"git_isolated", false}, {"message", message}};
  }
}

}  // namespace brask
