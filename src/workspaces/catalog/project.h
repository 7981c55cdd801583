// Project: whose a directory or a workspace is. All working trees of a repository belong to the
// project that has its first one, whoever has made them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "workspaces/catalog/workspace_store.h"

namespace brask {

struct Project {
  std::string id;          // in the catalogue, or the one that it would get there
  std::string root;        // its main directory
  bool is_listed = false;  // in the catalogue

  bool operator==(const Project&) const = default;
};

// The project of a directory of this machine. Runs no git. One that nobody knows is a project of
// its own.
Project project_of(const WorkspaceStore& workspaces, const std::filesystem::path& directory);

// The workspace in the catalogue that somebody names by its id, or else by a directory. For a
// working tree that nobody has opened it is that of its project.
std::optional<WorkspaceInfoDto> named_workspace(const WorkspaceStore& workspaces,
                                                const std::optional<std::string>& id,
                                                const std::optional<std::string>& directory);

// The project of a workspace in the catalogue, by its id. Nothing when there is none.
std::optional<Project> project_of_workspace(const WorkspaceStore& workspaces,
                                            const std::string& id);

// The folder in the first working tree of a repository that a directory in any of them stands for;
// elsewhere the directory itself, without links. Both are about one project. Where git knows no
// first tree, it is the user's from which we have made this one.
std::filesystem::path main_directory(const std::filesystem::path& directory);

// The same folder in the working tree from which we have made that around a directory, then in the
// one from which we have made that, and so on. Nothing in a tree that isn't ours.
std::vector<std::filesystem::path> made_from(const std::filesystem::path& directory);
// Notes from which tree we have made another, by any two directories in them.
void note_made_from(const std::filesystem::path& tree, const std::filesystem::path& from);

// The same folder in another working tree of the repository, given by its top; the top if there is
// no such folder.
std::filesystem::path folder_in_tree(const std::filesystem::path& top,
                                     const std::filesystem::path& directory);

// Whether a directory of this machine is in the project, or in another working tree of its
// repository.
bool is_part_of(const Project& project, const std::filesystem::path& directory);

// Whether a directory may be meant that is named beside the id of that workspace. Only an assistant
// works in the projects of others, and what another machine has nobody can see from here.
bool fits_workspace(const WorkspaceStore& workspaces, const WorkspaceInfoDto& workspace,
                    const std::filesystem::path& directory);

}  // namespace brask
