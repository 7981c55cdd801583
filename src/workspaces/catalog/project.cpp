/*
 * Finds the project of a directory or workspace from git's files on disk and the records in the
 * WorkspaceStore. A folder in a linked working tree is carried over to the same folder in the
 * first tree, and the catalogue is searched from there upwards. Where git names no first tree, the
 * notes that note_made_from leaves in a tree's git directory lead back to one instead. The
 * functions keep no state of their own, so each call looks at the disk and the catalogue anew.
 */
#include "workspaces/catalog/project.h"

#include <algorithm>

#include "base/files/canonical_text.h"
#include "base/files/is_within.h"
#include "base/files/own_place.h"
#include "base/files/replace_file.h"
#include "base/git/linked_tree.h"
#include "base/text/trim.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A linked tree may have a record of its own, so a hit by path still goes through
// project_of_workspace, which gives the project behind that record.
std::optional<Project> project_with(const WorkspaceStore& workspaces, const fs::path& root) {
  const auto workspace = workspaces.find_workspace_by_path(to_utf8(root.native()));
  return workspace ? project_of_workspace(workspaces, workspace->id) : std::nullopt;
}

}  // namespace

fs::path main_directory(const fs::path& directory) {
  const fs::path place = canonical_text(directory);
  const auto tree = git_directories(place);
  if (!tree || tree->is_first()) return place;
  if (const auto first = first_tree(tree->shared)) {
    return canonical_text(seen_from(*first, place, tree->top));
  }
  const auto from = made_from(place);
  // The last place is where the chain of notes begins. Without a note the tree stands for itself.
  return from.empty() ? place : from.back();
}

std::vector<fs::path> made_from(const fs::path& directory) {
  std::vector<fs::path> places;
  fs::path place = canonical_text(directory);
  auto tree = git_directories(place);
  while (tree && !tree->is_first()) {
    const auto noted = linked_top(tree->own, kMadeFrom);
    // Who unpacks an archive over a repository could note a folder of his own: git opens none.
    auto from = noted ? git_around(*noted) : std::nullopt;
    // note_made_from leaves it to this check that both trees are of one repository.
    if (!from || !from->is_of(tree->shared)) break;
    place = seen_from(from->top, place, tree->top);
    // Notes may form a ring. If A and B name each other, the list from A gets B, then A, and ends
    // when B comes again.
    if (std::ranges::find(places, place) != places.end()) break;
    places.push_back(place);
    tree = std::move(from);
  }
  return places;
}

void note_made_from(const fs::path& tree, const fs::path& from) {
  const auto made = git_around(tree), there = git_around(from);
  if (!made || !there || made->is_first()) return;
  const fs::path own = fs::canonical(made->own);
  if (linked_top(own, kMadeFrom) == there->top) return;
  // One line in the form of git's own gitdir files, from which linked_top gives the top back.
  replace_file(own_place(own, kMadeFrom), (there->top / ".git").native() + "\n");
}

fs::path folder_in_tree(const fs::path& top, const fs::path& directory) {
  const fs::path place = canonical_text(directory);
  const auto repository = git_directories(place);
  if (!repository) return top;
  const fs::path there = seen_from(top, place, repository->top);
  std::error_code error;
  return fs::is_directory(there, error) ? there : top;
}

Project project_of(const WorkspaceStore& workspaces, const fs::path& directory) {
  if (auto known = project_with(workspaces, directory)) return *std::move(known);
  fs::path root = main_directory(directory);
  // A folder of a working tree belongs to the innermost project that has it in the first one.
  const bool is_there = root == canonical_text(directory);
  // A folder that is already in the first tree isn't looked for further up: unlisted, it is a
  // project of its own. One that came from /tree/packages/app/x tries /mono/packages/app/x, then
  // each parent up to /mono.
  const auto main = is_there ? std::nullopt : named_directories(root);
  while (main) {
    if (auto known = project_with(workspaces, root)) return *std::move(known);
    if (root == main->top) break;
    root = root.parent_path();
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
  Project found{project->id, project->root_path,
                project->id == trim(id) || workspaces.find_workspace_any(project->id)};
  // A bare repository has no files: there they are in the working tree that the user has opened.
  const auto opened = workspaces.find_workspace_any(id);
  if (opened && opened->root_path != project->root_path) {
    const auto git = nearest_repository(project->root_path);
    // Only the root changes. The id stays that of the bare repository, so its trees still share
    // one project.
    if (git && git->own == git->top) found.root = main_directory(opened->root_path);
  }
  return found;
}

bool is_part_of(const Project& project, const fs::path& directory) {
  const fs::path root = canonical_text(project.root), place = canonical_text(directory);
  if (is_within(place, root)) return true;
  const auto git = git_directories(place), own = git_directories(root);
  // A folder of a first tree counts by lying below the root or not at all; what follows is for
  // linked trees.
  if (!git || git->is_first()) return false;
  // The project may be a linked tree itself, a bare repository, or have all of this one in it.
  if (git->is_of(root) || (own && own->is_of(git->shared))) return true;
  // A project /work that contains /work/repo also has /elsewhere/tree, if that is a linked tree of
  // repo.
  const auto first = first_tree(git->shared);
  return first && is_within(canonical_text(*first), root);
}

bool fits_workspace(const WorkspaceStore& workspaces, const WorkspaceInfoDto& workspace,
                    const fs::path& directory) {
  // These two are accepted before anything is looked up on this disk.
  if (workspace.is_assistant() || workspace.has_remote_identity()) return true;
  std::error_code error;
  const auto project = project_of_workspace(workspaces, workspace.id);
  return fs::is_directory(directory, error) && project && is_part_of(*project, directory);
}

}  // namespace brask
