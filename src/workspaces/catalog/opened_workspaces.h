// Opening, closing and describing workspaces. Everything throws Failure and changes nothing
// when it can't be done.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "workspaces/catalog/workspace_store.h"

namespace brask {

// Opens a directory, known so far or not, and makes it the current workspace. A linked working tree
// of git shares the data of its main one, which gets a record as well.
WorkspaceInfoDto open_workspace_path(WorkspaceStore& store, const std::string& path);
// The same for a known workspace, which may be on another machine.
WorkspaceInfoDto open_workspace_by_id(WorkspaceStore& store, const std::string& id);

// Gives a project a record that only chats have named so far, for who is about to follow its folder
// from `before` to `now`. By that it is neither opened nor among the recent ones.
void list_renamed_project(WorkspaceStore& store, const std::string& before,
                          const std::filesystem::path& now);

// Goes to the directories of all workspaces on this machine, behind the caller's back: a disk may
// not answer.
void visit_workspaces(const WorkspaceStore& store, std::function<void(const std::string&)> visit);

// Closes the current workspace when no id is given. Gives which one it was, if it was opened.
std::optional<std::string> close_workspace(WorkspaceStore& store,
                                           const std::optional<std::string>& id);

// For one that is opened.
WorkspaceInfoDto set_active_workspace(WorkspaceStore& store, const std::string& id);

// Takes over what the request has of name, description, tags, related paths, harness and
// identity.
WorkspaceInfoDto update_workspace_info(WorkspaceStore& store, const std::string& id,
                                       const Json& request);
// Which of these members a request has, as `emit_workspace_identity_changed` wants them.
std::vector<std::string> changed_fields_of(const Json& request);

}  // namespace brask
