// What a device knows of a room and its members.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "rooms/protocol/event_payloads.h"
#include "rooms/protocol/key_envelope.h"

namespace brask {

enum class RoomLifecycleStatus { pending_join, active, left };
constexpr auto words(RoomLifecycleStatus) { return std::array{"pending_join", "active", "left"}; }

struct RoomMetaRecord {
  std::string room_id;
  std::string name;
  std::string description;
  std::optional<std::string> project_slug;
  std::uint64_t current_epoch = 1;  // in which this device writes
  std::string routing_key_b64u;
  std::uint64_t routing_generation = 1;
  std::vector<std::string> relay_urls;  // the one that was used last comes first
  std::optional<GitCollabMetadata> git_collab;
  RoomLifecycleStatus status = RoomLifecycleStatus::active;
  std::optional<std::string> inviter_device_id;
  std::optional<std::string> inviter_x25519;
  std::uint64_t last_spool_seq = 0;  // how much of the relay's events we have
  std::optional<std::string> relay_generation;
  std::int64_t created_at = 0;
  std::int64_t updated_at = 0;
};

struct MemberRecord {
  std::string device_id;
  std::string principal_id;
  std::string x25519_pub;    // empty when it isn't known
  std::string display_name;  // the same
  MemberRole role = MemberRole::member;
  bool active = true;
  std::uint64_t joined_epoch = 1;
  std::optional<std::uint64_t> removed_epoch;
  std::vector<MountedAgentInfo> mounted_agents;

  // Whether he was a member in that epoch, and has been one since.
  bool belongs_since(std::uint64_t epoch) const { return active && joined_epoch <= epoch; }
  bool is_staff() const { return active && role != MemberRole::member; }

  static void fields(auto& f, auto& it) {
    f("deviceId", it.device_id);
    f("principalId", it.principal_id);
    f("x25519Pub", it.x25519_pub);
    f("displayName", it.display_name);
    f("role", it.role);
    f("active", it.active);
    f("joinedEpoch", it.joined_epoch);
    f("removedEpoch", it.removed_epoch, null_when_absent);
    f("mountedAgents", it.mounted_agents);
  }
};

}  // namespace brask
