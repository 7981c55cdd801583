// Where the daemon keeps what belongs to workspaces: outside of them, in a directory each. These
// functions only name places, which need not exist yet: earlier_layouts.h and moved_projects.h
// bring there what lies elsewhere.
#pragma once

#include <filesystem>
#include <string_view>

#include "settings/storage_roots.h"

namespace brask {

std::filesystem::path projects_root(const StorageRoots& roots);  // holds them all, by their keys
std::filesystem::path worktrees_root(const StorageRoots& roots);
std::filesystem::path sparks_dir(const StorageRoots& roots);  // mini apps, each its own workspace

// Of the project to which the path leads.
std::filesystem::path project_data(const StorageRoots& roots,
                                   const std::filesystem::path& workspace);
// Of a project that was at this very path, wherever a link there leads today.
std::filesystem::path data_named_after(const StorageRoots& roots,
                                       const std::filesystem::path& path);
std::filesystem::path remote_project_data(const StorageRoots& roots, std::string_view host,
                                          std::string_view workspace);

std::filesystem::path local_workspace_sessions_dir(const StorageRoots& roots,
                                                   const std::filesystem::path& workspace);

}  // namespace brask
