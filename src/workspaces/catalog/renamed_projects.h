// Projects whose folders somebody has renamed or moved.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "settings/project_move.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// Brings up to date what somebody keeps of projects.
using FollowProject = std::function<void(const ProjectMove&)>;

// For who is about to open a directory. If it is a project that was elsewhere before, it stays that
// project, with its id and all that belongs to it. So do others that have moved with it, as when
// the folder around them was renamed. What isn't there any more counts as gone only where its disk
// is there.
void follow_renamed_projects(WorkspaceStore& store, const std::filesystem::path& directory,
                             const FollowProject& follow);
// The same for who knows only which workspace he wants. It may have another name beside its old
// place.
void follow_renamed_project(WorkspaceStore& store, const std::string& id,
                            const FollowProject& follow);
// The same for who wants to work in a directory that was in the project: where that is now,
// whatever has its old name. Nothing as long as the project is in its place, or when nobody knows.
std::optional<ProjectMove> follow_missing_project(WorkspaceStore& store,
                                                  const std::filesystem::path& directory,
                                                  const FollowProject& follow);
// For who works in a directory for long: what he gets says later where its project has gone since,
// whoever has followed it there. The store has to outlive that.
using FindMove = std::function<std::optional<ProjectMove>()>;
FindMove watch_project(WorkspaceStore& store, const std::string& directory, FollowProject follow);

// The same for our own data, with the assistants and working trees that lie there, and for projects
// that have moved with them, as when the user's home directory has another name. Before anybody
// looks at the data. Never fails.
void follow_moved_data(WorkspaceStore& store, const FollowProject& follow);

// For who is about to write in a project. Throws Failure when its folder isn't there: it would be
// made anew, and nobody would see there what was written. Says where it is now, if that is known.
void require_project_at(const WorkspaceStore& store, const std::string& root);
// The same for all projects that have these places of this machine, or had them before they moved.
void require_projects_around(const WorkspaceStore& store,
                             const std::vector<std::filesystem::path>& places);

}  // namespace brask
