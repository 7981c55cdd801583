#include "daemon/rooms.h"

#include "base/log/log.h"
#include "rooms/assistant_commands.h"
#include "rooms/room_commands.h"

namespace brask {

void RoomServices::connect(Router& router, Lifecycle& lifecycle) {
  try {
    collaboration.emplace(services.roots.user_root / "collab",
                          services.sessions.engine_sessions() / "_collab_isolated", services.config,
                          services.models, services.events);
  } catch (const RoomError& error) {
    log_error("daemon",
              std::string("Collab Room initialization failed (fail-closed): ") + error.what());
    return add_refusing_room_commands(router, error.what());
  }
  add_room_commands(router, *collaboration, services.workspaces);
  add_assistant_commands(router, *collaboration);
  lifecycle.later.push_back({"Rooms", [this] { collaboration->start(); }});
  lifecycle.stop.push_back({"Rooms", [this] { collaboration->close(); }});
}

}  // namespace brask
