// Commands on the catalogue: opening, closing and describing workspaces, and the assistants.
#pragma once

#include <functional>
#include <string>

#include "base/rpc/router.h"
#include "workspaces/catalog/renamed_projects.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// `language` gives the user's, such as "en-US". `follow` hears of renamed projects when they are
// opened.
void add_workspace_commands(
    Router& router, WorkspaceStore& store,
    std::function<std::string()> language = [] { return std::string("en-US"); },
    const FollowProject& follow = {});

}  // namespace brask
