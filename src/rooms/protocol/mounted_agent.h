// MountedAgentInfo: an agent that a member brings into a room.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

// What the agent may do in the room. Only the first two are granted.
enum class RoomAccessTier { observe, read_only, sandbox_write, privileged_with_approval };
constexpr auto words(RoomAccessTier) {
  return std::array{"observe", "read_only", "sandbox_write", "privileged_with_approval"};
}

enum class AgentStatus { idle, busy, offline, paused };
constexpr auto words(AgentStatus) { return std::array{"idle", "busy", "offline", "paused"}; }

struct MountedAgentInfo {
  std::string room_agent_id;
  std::string principal_id;  // the device that runs it
  std::string assistant_id;
  std::string display_name;
  std::string engine_type = "standard";
  std::vector<std::string> role_tags;
  RoomAccessTier access_tier{};          // while its owner is there
  RoomAccessTier offline_access_tier{};  // while not
  AgentStatus status{};
  std::uint32_t priority = 100;
  bool allow_project_memory_read = false;
  std::optional<std::string> role_preset;
  std::optional<std::string> endpoint_slug;  // of a cloud assistant

  // Whether the agent lives in the cloud, and a webhook wakes it.
  bool is_tavel_webhook() const;

  // "builder", "reviewer" or "general", however it is written. Nothing for other words.
  static std::optional<std::string> normalize_role_preset(std::string_view text);
  static bool validate_endpoint_slug(std::string_view text);

  static void fields(auto& f, auto& it) {
    f("roomAgentId", it.room_agent_id, required);
    f("principalId", it.principal_id, required);
    f("assistantId", it.assistant_id, required);
    f("displayName", it.display_name, required);
    f("engineType", it.engine_type);
    f("roleTags", it.role_tags);
    f("accessTier", it.access_tier);
    f("offlineAccessTier", it.offline_access_tier);
    f("status", it.status);
    f("priority", it.priority);
    f("allowProjectMemoryRead", it.allow_project_memory_read);
    f("rolePreset", it.role_preset);
    f("endpointSlug", it.endpoint_slug);
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it, {{"status", ""}}); }
  bool operator==(const MountedAgentInfo&) const = default;
};

}  // namespace brask
