#include "daemon/rooms.h"

#include "base/json/first_member.h"
#include "base/log/log.h"
#include "rooms/commands.h"
#include "rooms/messages/mounted_agents.h"

namespace brask {

void RoomServices::connect(Router& router, Lifecycle& lifecycle) {
  std::string why_not;
  try {
    collaboration.emplace(services.roots.user_root / "collab",
                          services.sessions.engine_sessions().directory / "_collab_isolated",
                          services.config, services.models, services.rules, services.events);
  } catch (const RoomError& error) {
    why_not = error.what();
    log_error("daemon", "Collab Room initialization failed (fail-closed): " + why_not);
  }
  const RoomCommands commands(router, collaboration ? &*collaboration : nullptr, why_not);
  add_room_commands(commands, services.workspaces);
  add_assistant_commands(commands);
  if (!collaboration) return;
  // Whom the user deletes leaves the rooms.
  router.wrap("delete_assistant_workspace", [this, &router](Call& call, const Handler& run) {
    const auto id = first_text(call.params(), {"workspaceId", "workspace_id"});
    const auto his = agents_where(collaboration->rooms, [&](const MountedAgentInfo& agent) {
      const auto assistant = services.workspaces.find_assistant_workspace(agent.assistant_id);
      return assistant && assistant->id == id;
    });
    Json answer = run(call);
    for (const auto& [room, agent] : his) {
      router.dispatch("collab_unmount_agent", {{"roomId", room}, {"roomAgentId", agent}},
                      call.events());
    }
    return answer;
  });
  services.follow_project.add(
      [this](const ProjectMove& move) { follow_project(collaboration->rooms, move); });
  lifecycle.later.push_back({"Rooms", [this] { collaboration->start(); }});
  lifecycle.stop.push_back({"Rooms", [this] { collaboration->close(); }});
}

}  // namespace brask
