// The commands about workspaces that need no more than the services which others use as well. Each
// family stands in the file of its name: add_watch_commands() in watch_commands.cpp.
#pragma once

#include <filesystem>

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_ext_state.h"

namespace brask {

class ConfigStore;
class FileRouting;
class FileWatch;
class OpenedIndexes;
class WorkspaceStore;

// Pages and lists of files for the explorer, archives, statistics, LaTeX, and hashes for the
// editor.
void add_explorer_commands(Router& router, const FileRouting& routing,
                           const WorkspaceStore& workspaces);
// Web pages of a workspace: a page, and what it loads from beside it, one file at a time. No page
// gets at anything outside of its own directory, nor at what isn't there for pages.
void add_html_preview_commands(Router& router, const FileRouting& routing,
                               const WorkspaceStore& workspaces, const WorkspaceExtState& remote);
void add_watch_commands(Router& router, FileWatch& watch, const FileRouting& routing);

void add_index_commands(Router& router, const ConfigStore& settings, const FileRouting& routing,
                        OpenedIndexes& indexes);
// The index of a workspace goes when the user has taken it out of all his lists. To be called when
// the commands for that are there.
void remove_indexes_with_workspaces(Router& router, const WorkspaceStore& workspaces);

// How the user arranges workspaces: their order, what is recent, the primary assistant, and
// workspaces on other machines.
void add_arrangement_commands(Router& router, WorkspaceStore& workspaces, WorkspaceExtState& state,
                              const FileRouting& routing);
// The icon of a workspace: a glyph on a colour, or a picture. Each has a file in the directory.
void add_workspace_icon_commands(Router& router, const std::filesystem::path& directory);

}  // namespace brask
