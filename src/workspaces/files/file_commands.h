// Commands of the explorer and the editor: reading, saving and moving files about.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// A page of a directory as the explorer gets it, with the `offset` and `limit` of a request.
Json directory_page(const std::filesystem::path& directory, const Json& request);

void add_file_commands(Router& router, const FileRouting& routing, WorkspaceStore& workspaces);

}  // namespace brask
