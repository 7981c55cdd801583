// The agents that this device brings into a room, and what they may do there.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rooms/store/room_view.h"
#include "rooms/store/rooms.h"
#include "settings/project_move.h"

namespace brask {

// All throw RoomError, and tell the other members. Whatever an agent was doing under the old terms
// counts for nothing.

// An agent with that id gets the new terms. Without a project it sees no files.
RoomSummaryView mount_agent(Rooms& rooms, const std::string& room_id, MountedAgentInfo agent,
                            const std::optional<std::string>& project);

struct AgentTiers {
  RoomAccessTier access{};
  std::optional<RoomAccessTier> offline;  // unless they stay as they are
  std::optional<bool> allow_project_memory_read;
};
RoomSummaryView update_agent_tier(Rooms& rooms, const std::string& room_id,
                                  const std::string& room_agent_id, const AgentTiers& tiers);

RoomSummaryView unmount_agent(Rooms& rooms, const std::string& room_id,
                              const std::string& room_agent_id);

// The agents of this device for which that holds, as ids of rooms and of agents there. Passes over
// rooms that can't be read.
std::vector<std::pair<std::string, std::string>> agents_where(
    Rooms& rooms, const std::function<bool(const MountedAgentInfo&)>& holds);

// Where a project really is. Throws RoomError for what can't be shown to others. It may be on a
// disk that doesn't answer, so nobody calls this within a room.
std::string validated_project_root(const std::filesystem::path& rooms_root,
                                   const std::string& project);

// In which state the terms of an agent are, and its project. Revision 0 is none at all.
struct AgentBinding {
  std::int64_t revision = 0;
  std::optional<std::string> root;
};
AgentBinding agent_binding(RoomJournal& room, const std::string& room_agent_id);

// The folder of a project has another name: in all rooms its agents see it there.
void follow_project(Rooms& rooms, const ProjectMove& move);

// What the agent may do now.
inline RoomAccessTier tier_of(const MountedAgentInfo& agent, bool owner_online) {
  return owner_online ? agent.access_tier : agent.offline_access_tier;
}

}  // namespace brask
