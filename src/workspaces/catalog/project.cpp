#include "workspaces/catalog/project.h"

#include "base/files/canonical_text.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/text/trim.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::optional<Project> project_with(const WorkspaceStore& workspaces, const fs::path& root) {
  const auto workspace = workspaces.find_workspace_by_path(to_utf8(root.native()));
  return workspace ? project_of_workspace(workspaces, workspace->id) : std::nullopt;
}

}  // namespace

fs::path main_directory(const fs::path& directory) {
  const fs::path place = canonical_text(directory);
  const auto tree = linked_tree_around(place);
  if (!tree) return place;
  const fs::path inside = place.lexically_relative(tree->top);
  return canonical_text(inside == "." ? tree->main : tree->main / inside);
}

fs::path folder_in_tree(const fs::path& top, const fs::path& directory) {
  const fs::path place = canonical_text(directory);
  const auto repository = git_directories(place);
  if (!repository) return top;
  const fs::path inside = place.lexically_relative(repository->top);
  std::error_code error;
  return inside != "." && fs::is_directory(top / inside, error) ? top / inside : top;
}

Project project_of(const WorkspaceStore& workspaces, const fs::path& directory) {
  if (auto known = project_with(workspaces, directory)) return *std::move(known);
  fs::path root = main_directory(directory);
  // A folder of a working tree belongs to the innermost project that has it in the first one.
  if (const auto tree = linked_tree_around(canonical_text(directory))) {
    const fs::path top = canonical_text(tree->main);
    while (true) {
      if (auto known = project_with(workspaces, root)) return *std::move(known);
      if (root == top || !is_within(root, top)) break;
      root = root.parent_path();
    }
  }
  return {local_workspace_stable_storage_id(canonical_workspace_root_norm(root)),
          to_utf8(root.native())};
}

std::optional<WorkspaceInfoDto> named_workspace(const WorkspaceStore& workspaces,
                                                const std::optional<std::string>& id,
                                                const std::optional<std::string>& directory) {
  if (auto found = workspaces.find_workspace_any(id.value_or(""))) return found;
  if (is_blank(directory.value_or(""))) return std::nullopt;
  if (auto found = workspaces.find_workspace_by_path(*directory)) return found;
  return workspaces.find_workspace_any(project_of(workspaces, *directory).id);
}

std::optional<Project> project_of_workspace(const WorkspaceStore& workspaces,
                                            const std::string& id) {
  const auto project = workspaces.resolve_project_storage_info(id);
  if (!project) return std::nullopt;
  return Project{project->id, project->root_path,
                 project->id == trim(id) || workspaces.find_workspace_any(project->id)};
}

bool is_part_of(const Project& project, const fs::path& directory) {
  const fs::path root = canonical_text(project.root), place = canonical_text(directory);
  if (is_within(place, root)) return true;
  const auto git = git_directories(place), own = git_directories(root);
  std::error_code error;
  // The project may be a linked tree, and this one was linked beside it.
  if (git && own && !git->is_first() && fs::equivalent(git->shared, own->shared, error)) {
    return true;
  }
  const auto tree = linked_tree_around(place);
  // Where a repository has no first tree, it is itself what its trees belong to.
  if (!tree) return git && canonical_text(git->shared) == root;
  const fs::path main = canonical_text(tree->main);
  return is_within(main, root) || is_within(root, main);
}

bool fits_workspace(const WorkspaceStore& workspaces, const WorkspaceInfoDto& workspace,
                    const fs::path& directory) {
  if (workspace.is_assistant() || workspace.has_remote_identity()) return true;
  std::error_code error;
  const auto project = project_of_workspace(workspaces, workspace.id);
  return fs::is_directory(directory, error) && project && is_part_of(*project, directory);
}

}  // namespace brask
