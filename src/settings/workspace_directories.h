// Where the daemon keeps what belongs to workspaces: outside of them, in a directory
// each. A path that comes from here need not exist yet.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "settings/storage_roots.h"

namespace brask {

struct ProjectMove;

std::filesystem::path projects_root(const StorageRoots& roots);  // holds them all, by their keys
std::filesystem::path worktrees_root(const StorageRoots& roots);

// The runtime directory of a workspace. If its data still lie where older versions had
// them, they are moved there first; what can't be moved stays in use at the old place.
std::filesystem::path project_runtime_root(const StorageRoots& roots,
                                           const std::filesystem::path& workspace);
std::filesystem::path remote_workspace_runtime_root(const StorageRoots& roots,
                                                    std::string_view host,
                                                    std::string_view workspace);

// Whether the project that was at `before` may be the one at `root`, where a link leads from there.
// False when it is known that this is another one, such as when the first was renamed and the link
// has its old name.
bool may_have_moved(const StorageRoots& roots, const std::filesystem::path& before,
                    const std::filesystem::path& root);

// If the project has moved from `before` to `root`, its data go along. Where
// `root` has sessions already, it gets the others as well. What can't be moved is still found by
// the path that the project had.
void follow_project(const StorageRoots& roots, const std::filesystem::path& before,
                    const std::filesystem::path& root);

// Which of the projects at these paths is the directory `now`, and isn't found there any more: the
// very same one, or on another disk one with its mark that isn't known as a project yet. While the
// disk is away that it was on, nobody can tell.
std::optional<std::string> renamed_project(const StorageRoots& roots,
                                           const std::vector<std::string>& projects,
                                           const std::filesystem::path& now);
// Where projects were that may be the directory `now`, by what their chats say. Somebody may have
// worked there and never have opened the folder. What an earlier version has left of one is noted
// as the directory's.
std::vector<std::string> places_in_chats(const StorageRoots& roots,
                                         const std::filesystem::path& now);
// Whether the directory at that path is known to be the project that was there before.
bool is_in_its_place(const StorageRoots& roots, const std::filesystem::path& project);
// Where the directory of a project is that has another name beside its old place, whatever there is
// at that place now.
std::optional<std::string> renamed_beside(const StorageRoots& roots,
                                          const std::filesystem::path& before);

// Has the data of a project go along whose folder was renamed, and its sessions say where it is.
// Never fails: what can't be moved stays where it is.
void take_along(const StorageRoots& roots, const ProjectMove& move);

// Has the sessions of all projects say where something is that they name, such as a working tree of
// their own in our data.
void follow_in_all_sessions(const StorageRoots& roots, const ProjectMove& move);

// Notes which directory a project is, if it has data, so that it is known again. Never fails.
void note_directory(const StorageRoots& roots, const std::filesystem::path& project);

// The directories with the sessions of a workspace: in its runtime directory, and where older
// versions had them ("legacy"). For those who look at both places and move nothing.
std::filesystem::path local_workspace_sessions_dir(const StorageRoots& roots,
                                                   const std::filesystem::path& workspace);
std::filesystem::path remote_workspace_sessions_dir(const StorageRoots& roots,
                                                    std::string_view host,
                                                    std::string_view workspace);
std::filesystem::path legacy_local_workspace_sessions_dir(const StorageRoots& roots,
                                                          const std::filesystem::path& workspace);
// Whether the sessions of other workspaces lie in the legacy directory, too. Only
// project_runtime_root() tells them apart.
bool shares_legacy_sessions(const StorageRoots& roots, const std::filesystem::path& workspace);
std::filesystem::path legacy_remote_workspace_sessions_dir(const StorageRoots& roots,
                                                           std::string_view host,
                                                           std::string_view workspace);

// Older versions had the data of remote workspaces here.
std::filesystem::path remote_ssh_mirror_root_dir(const StorageRoots& roots);

// The mini apps, each a workspace of its own. Moved like runtime directories.
std::filesystem::path sparks_dir(const StorageRoots& roots);

}  // namespace brask
