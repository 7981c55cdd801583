// Web pages of a workspace, as the application shows them: a page, and what it loads from beside
// it, one file at a time.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// No page gets at anything outside of its own directory, nor at what isn't there for pages.
void add_html_preview_commands(Router& router, const FileRouting& routing,
                               const WorkspaceStore& workspaces, const WorkspaceExtState& remote);

}  // namespace brask
