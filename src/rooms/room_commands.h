// Commands about rooms: "collab_…".
#pragma once

#include <string>

#include "base/rpc/router.h"
#include "rooms/collaboration.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// Both have to outlive the router.
void add_room_commands(Router& router, Collaboration& collaboration,
                       const WorkspaceStore& workspaces);

// The same names, which all say why there are no rooms.
void add_refusing_room_commands(Router& router, const std::string& why);

}  // namespace brask
