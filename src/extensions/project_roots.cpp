/*
 * Finds the local directory of the workspace that a command names, or of the open one. A path goes
 * before an id, and an id is looked up among the remote workspaces, then in the catalogue, then on
 * the disk. Whatever turns out to be on another machine gives nothing, so that no caller looks for
 * its files here.
 */
#include "extensions/project_roots.h"

#include "base/json/path_text.h"
#include "base/text/fill_in.h"
#include "workspaces/catalog/project.h"
#include "workspaces/catalog/renamed_projects.h"

namespace brask {

std::optional<std::filesystem::path> ProjectRoots::of(const Call& call) const {
  auto root = path_text(call.optional_text("workspacePath", "workspace_path"));
  const auto id = call.optional_filled_text("workspaceId", "workspace_id");
  if (!root && !id) return std::nullopt;
  if (!root) {
    // Asked first, so that such an id can't fall through to a directory here that is called the
    // same.
    if (remote_.get()->remote_workspaces.contains(*id)) return std::nullopt;
    std::error_code error;
    if (const auto workspace = workspaces_.find_workspace_any(*id)) {
      if (workspace->has_remote_identity()) return std::nullopt;
      root = workspace->root_path;
    } else if (std::filesystem::is_directory(*id, error)) {
      // An id may itself be the path of a directory that the catalogue doesn't know.
      root = id;
    } else {
      throw Failure(fill_in("Unknown workspace reference: '{}'", *id));
    }
  }
  // A directory of that name may be here as well, but isn't meant.
  if (routing_.ownership({{"workspacePath", *root}}).host.connection) return std::nullopt;
  return project_of(workspaces_, *root).root;
}

bool ProjectRoots::is_named(const Call& call) {
  return call.optional_filled_text("workspacePath", "workspace_path") ||
         call.optional_filled_text("workspaceId", "workspace_id");
}

std::optional<std::filesystem::path> ProjectRoots::current() const {
  const auto catalog = workspaces_.catalog_snapshot();
  const auto* workspace = catalog->current();
  // Without an open workspace there is nothing to give either.
  if (!workspace || workspace->has_remote_identity()) return std::nullopt;
  return workspace->root_path;
}

void ProjectRoots::require(const std::filesystem::path& project) const {
  require_project_at(workspaces_, project);
}

}  // namespace brask
