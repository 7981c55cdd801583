// Commands about rooms: "collab_…".
#pragma once

#include "rooms/commands.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// The workspaces have to outlive the router.
void add_room_commands(const RoomCommands& commands, const WorkspaceStore& workspaces);

}  // namespace brask
