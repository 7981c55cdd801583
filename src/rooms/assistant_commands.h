// Commands about the cloud assistants that take part in rooms.
#pragma once

#include "rooms/commands.h"

namespace brask {

void add_assistant_commands(const RoomCommands& commands);

}  // namespace brask
